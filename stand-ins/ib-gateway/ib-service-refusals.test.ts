import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import {
  exits,
  gateway,
  openOrders,
  readAccount,
  readTrades,
  runServiceForEachTest,
  service,
  startService,
  submit,
  ticket,
} from './ib-service-fixture';

runServiceForEachTest();

describe('a rejected order', () => {
  // Each fault replaces one field of a valid order. 50,000 shares at 100 cost 5,000,000, far above
  // the buying power, and 94.955 and 110.001 aren't whole cents. A fault in the first or the last
  // exit stops the bracket at different points.
  test.each([
    ['by IB', ticket, 'The account has too little buying power', { quantity: 50_000 }],
    ['for an unknown symbol', ticket, "isn't a US share", { symbol: 'NOPE' }],
    ['in its last exit', { ...ticket, ...exits }, 'minimum price', { stopLossLimitPrice: 94.955 }],
    ['in its first exit', { ...ticket, ...exits }, 'minimum price', { takeProfitPrice: 110.001 }],
  ])('%s leaves no orders behind', async (_, payload, text, fault) => {
    const answer = await submit({ ...payload, ...fault });
    expect(answer).toMatchObject({
      success: false,
      error: expect.stringContaining(text) as string,
      outcome: 'refused',
    });
    // An entry left behind with its limit of 100 would fill at 99, so this price exposes one that
    // the list of open orders doesn't show.
    gateway.setPrice('AAPL', 99);
    expect(await openOrders()).toEqual([]);
    expect(gateway.orders.filter(({ filled }) => filled > 0)).toEqual([]);
  });
});

test('an exit rejected after its entry has filled is reported, and the other exit stays', async () => {
  // Set before the submission, because the market entry fills at once. The shares are then bought,
  // so the answer is a success with a warning, and not a refusal.
  gateway.refuseNext({ code: 201, text: 'No stop today.', orderRef: 'MANUAL-1-SL' });
  const market = { ...ticket, ...exits, orderType: 'market', limitPrice: null };
  expect(await submit(market)).toMatchObject({
    success: true,
    orders: [{ status: 'Filled' }, { role: 'take-profit' }, { status: 'Inactive' }],
    warnings: [{ text: 'The stop-loss order was refused: No stop today.' }],
  });
  expect(await openOrders()).toMatchObject([{ role: 'take-profit', lmtPrice: 110 }]);
});

describe('an inactive order', () => {
  const market = { ...ticket, orderType: 'market', limitPrice: null };

  test('is working while IB looks for shares', async () => {
    // An order held for want of shares is alive, so it counts as a success with a warning. Once
    // revived it fills to -100 and must not be listed among the refused ones.
    gateway.holdShortSales();
    expect(await submit({ ...market, side: 'sell' })).toMatchObject({
      success: true,
      orders: [{ status: 'Held', filled: 0 }],
      warnings: [
        { text: expect.stringContaining('not immediately available for short sale') as string },
      ],
    });
    expect(await openOrders()).toMatchObject([{ orderId: 1, status: 'Held', remaining: 100 }]);
    gateway.reviveOrders();
    await vi.waitFor(async () => expect(await openOrders()).toEqual([]));
    expect(await readAccount()).toMatchObject({ positions: [{ position: -100 }] });
    expect(await readTrades()).toMatchObject({ refusedOrders: [] });
  });

  test.each([
    ['at once', () => undefined],
    // The next connection gets no such notice, but finds the order among the open ones.
    ['while the Gateway restarts', () => gateway.restart()],
  ])('is reported with its reason and cancelled, %s', async (_, interrupt) => {
    // The limit lies below the price of 100, so the bracket rests until the price moves to 99. The
    // refusal therefore meets a stop whose entry has filled.
    await submit({ ...ticket, ...exits, limitPrice: 99 });
    gateway.setPrice('AAPL', 99);
    // Started but not awaited, so that the refusal comes while the restart is under way. In the
    // first case this is undefined, which also selects the check of the reason further down.
    const interrupted = interrupt();
    gateway.refuseNow('MANUAL-1-SL', { code: 201, text: 'No stop today.' });
    await interrupted;
    const [entry, target, stop] = gateway.orders;
    await vi.waitFor(() => expect(stop!.status).toBe('Cancelled'));
    expect([entry!.status, target!.status]).toEqual(['Filled', 'Submitted']);
    const { openOrders: open, refusedOrders } = await readTrades();
    expect(open).toMatchObject([{ role: 'take-profit', status: 'Submitted' }]);
    expect(refusedOrders).toMatchObject([
      { orderId: 3, symbol: 'AAPL', action: 'SELL', quantity: 100, role: 'stop-loss' },
    ]);
    if (!interrupted) expect(refusedOrders).toMatchObject([{ reason: 'No stop today.' }]);
    // Reviving the orders and dropping the price to 90 must sell nothing: the position stays at
    // 100 because the service has cancelled the stop.
    gateway.reviveOrders();
    gateway.setPrice('AAPL', 90);
    expect(await readAccount()).toMatchObject({ positions: [{ position: 100 }] });
  });
});

test('a refusal that nobody has seen is still reported after a restart', async () => {
  const dataRoot = mkdtempSync(path.join(tmpdir(), 'nimbrel-refusals-'));
  onTestFinished(() => rmSync(dataRoot, { recursive: true, force: true }));
  // The fixture has started a service without this folder, so it is replaced before the order is
  // placed.
  await service.stop();
  startService({ dataRoot });
  await readAccount();
  await submit({ ...ticket, ...exits, limitPrice: 99 });
  gateway.setPrice('AAPL', 99);
  gateway.refuseNow('MANUAL-1-SL', { code: 201, text: 'No stop today.' });
  const file = path.join(dataRoot, 'data', 'ib-fills-DU1234567.json');
  // Waits for the reason to reach the disk, since the next process can learn it from there. The
  // trades aren't read before the stop, as that would count as having seen the refusal.
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain('No stop today.'));
  await service.stop();
  startService({ dataRoot });
  expect(await readTrades()).toMatchObject({
    refusedOrders: [{ orderId: 3, role: 'stop-loss', reason: 'No stop today.' }],
  });
});
