/*
 * Runs order changes, cancellations and their failures against a simulated Alpaca account with a
 * clock that the tests set. A test submits through `account`, bends the simulated records or
 * replies where a rare state is needed, modifies an order, and then checks what the account
 * reports. A change may yield an order with a new id, so later steps use the returned id or read
 * the open orders again. Liquidity, fills and confirmation delays are set by hand where the order
 * of events matters.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { makeAccount, type TestAccount } from '../../../../tests/helpers/alpaca-account';
import { readReference, renewReference } from './order-reference';

let account: TestAccount;
beforeEach(async () => {
  // A new account for each test keeps orders, clock and planned failures from leaking into the
  // next one.
  account = await makeAccount();
});
afterEach(() => account.stop());

const find = async (id: string | number) =>
  (await account.trades()).openOrders.find(({ orderId }) => orderId === id);
/**
 * Returns the simulated record itself, not a copy, so assigning to its fields changes what Alpaca
 * reports from then on.
 */
const recordOf = (id: string | number) => account.alpaca.orders.find((order) => order.id === id)!;

test('a new price changes the limit of a limit order and leaves its exits unchanged', async () => {
  const { orders } = await account.submit({ limitPrice: 100, takeProfitPercent: 50 });
  // The price may come as text, and the part of a share is dropped: 10.7 becomes 10. The
  // take-profit stays at 150, which is 50% above the old limit of 100, and isn't worked out again
  // from 101.5.
  const change = { price: '101.5', quantity: 10.7 };
  expect(await account.modify(orders[0]!.orderId, change)).toMatchObject({
    success: true,
    order: { lmtPrice: 101.5, auxPrice: null, totalQuantity: 10 },
    orders: [{ role: 'parent' }, { role: 'take-profit', lmtPrice: 150 }],
  });
});

test('a new trigger moves the limit of a stop-limit order when they come too near', async () => {
  const terms = { side: 'sell', orderType: 'stop', stopPrice: 200, limitPrice: 199 };
  let id = (await account.submit(terms)).orders[0]!.orderId;
  // The first limit of 199 would be only 0.5 below the new trigger of 199.5, so it moves to 198.5
  // and the original distance of 1 is kept. The same distance gives 179 for a trigger of 180.
  for (const [price, limit] of [
    [199.5, 198.5],
    [180, 179],
  ]) {
    account.clock.now += 1;
    // A quantity below one share counts as not given, so the order keeps its 10 shares.
    const { order: changed } = await account.modify(id, { price, quantity: 0.5 });
    expect(changed).toMatchObject({ auxPrice: price, lmtPrice: limit, totalQuantity: 10 });
    // The next round has to address the order that took the old one's place.
    id = changed!.orderId;
  }

  // A server error leaves it open whether the change was made, so the order is read again: the
  // trigger must still be 180.
  account.alpaca.failNext({ status: 500, body: '' });
  await expect(account.modify(id, { price: 170 })).rejects.toThrow('HTTP 500');
  expect(await find(id)).toMatchObject({ auxPrice: 180 });
  // Neither value is usable, so nothing would be left to change.
  await expect(account.modify(id, { price: 'low', quantity: 0 })).rejects.toThrow(
    'Price or quantity is required for Alpaca order modification.',
  );

  expect(await account.cancel(id)).toMatchObject({
    success: true,
    message: `Order ${id} cancelled.`,
    orderId: id,
  });
  // As a path segment, each of these would address the list of all orders.
  for (const all of ['.', '..', '', '?']) {
    await expect(account.cancel(all)).rejects.toThrow('Alpaca has no order');
  }
  // The cancellation may be confirmed only after `cancel` has answered, hence the polling.
  await expect.poll(async () => (await account.trades()).openCount).toBe(0);
});

test('a modified order keeps its reference, even after a rejected modification', async () => {
  // The prefix has 18 characters and the padded time 108, 126 in all. Only two are left of the 128
  // that the client order id has in the end, so a longer suffix can fit only by shortening the
  // reference.
  const orderRef = `strategy:dip:AAPL:${'2026-12-16T18:30:00.000Z'.padEnd(108, '0')}`;
  const { orders } = await account.submit({ limitPrice: 100, orderRef });
  const id = orders[0]!.orderId;
  account.alpaca.rejectNext();
  await expect(account.modify(id, { price: 101 })).rejects.toThrow('The order stays as it was.');
  // Taken from the list, not by `id`, since the order may have been sent again under another one.
  const [same] = (await account.trades()).openOrders;
  expect(same).toMatchObject({ lmtPrice: 100, status: 'New' });

  const { order } = await account.modify(same!.orderId, { price: 102 });
  const [open, ...others] = (await account.trades()).openOrders;
  expect(others).toEqual([]);
  expect(open).toMatchObject({ orderId: order!.orderId, lmtPrice: 102 });
  // The end of the reference may have given way to the suffix, so only what is left is compared.
  expect(open!.orderRef).toBe(orderRef.slice(0, open!.orderRef!.length));
  expect(open!.clientOrderId).toHaveLength(128);
});

test('a changed stop-loss that is rejected once the entry fills is reported', async () => {
  // Without liquidity the entry waits for `account.fill`, which leaves time to change its
  // stop-loss first.
  account.alpaca.setLiquidity(0);
  const { orders } = await account.submit({ limitPrice: 400, stopLossTriggerPrice: 200 });
  const { order } = await account.modify(orders[1]!.orderId, { price: 210 });
  // The rejection is planned before the fill, because the stop-loss becomes active only once the
  // entry is filled.
  account.alpaca.rejectNextStop();
  account.fill(10);
  expect((await account.trades()).refusedOrders).toMatchObject([
    { orderId: order!.orderId, role: 'stop-loss', quantity: 10 },
  ]);
});

test.each(['MANUAL-1798279411304', '8f3a1b2c-5d0a-4c52-8f0e-0b6d3c9a1e55', 'r'.repeat(128)])(
  'the suffixes that modifications add to the reference %s are removed again',
  (reference) => {
    // Renewing twice shows that a second suffix doesn't leave the first one behind. The reference
    // of 128 characters has no room for a suffix, so what is read back need only be its beginning.
    const first = renewReference(reference, 1_798_279_411_304);
    const second = renewReference(first, 1_798_279_411_305);
    expect(new Set([reference, first, second]).size).toBe(3);
    expect(second.length).toBeLessThanOrEqual(128);
    expect(reference.startsWith(readReference(second))).toBe(true);
    expect(readReference(reference)).toBe(reference);
  },
);

test.each([
  ['partly filled', { filled: 4, status: 'partially_filled' }, '4 shares of this order are filled'],
  [
    'partly filled at a known time',
    { filled: 4, status: 'partially_filled', filledAt: 1 },
    '4 shares of this order are filled',
  ],
  [
    'that is being cancelled',
    { status: 'pending_cancel', confirmedAt: Infinity },
    'is being cancelled',
  ],
  ['for a fractional quantity', { quantity: 1.5, status: 'new' }, "can't be changed here"],
  ['by dollar amount', { notional: 1000 }, "can't be changed here"],
  ['with a trailing stop', { type: 'trailing_stop' }, "can't be changed here"],
])('modifying an order %s is rejected and leaves it unchanged', async (_name, state, message) => {
  // While the market is closed, the stand-in neither fills nor updates orders.
  account.clock.now = Date.parse('2026-12-16T22:00:00Z');
  const { orders } = await account.submit({ limitPrice: 100 });
  // Puts the submitted order straight into the state of the row, without the events that would
  // lead there.
  const record = Object.assign(recordOf(orders[0]!.orderId), state);
  await expect(account.modify(record.id, { price: 101 })).rejects.toThrow(message);
  // A single record means that no replacement was sent beside it.
  expect(account.alpaca.orders).toEqual([record]);
});

test('an exit keeps what is left of it, and a new one covers no more than its entry', async () => {
  const exits = { takeProfitPrice: 9000, stopLossTriggerPrice: 60 };
  const { orders } = await account.submit({ orderType: 'market', ...exits });
  const [, target, stop] = orders.map(({ orderId }) => recordOf(orderId));
  // The exits come into force with the entry's fill, so their records are altered only afterwards.
  await expect.poll(() => recordOf(orders[0]!.orderId).status).toBe('filled');
  // The take-profit has sold 4 of the 10 shares.
  Object.assign(target!, { filled: 4, filledValue: 400, status: 'partially_filled' });
  // Of the pair's 10 shares 6 are left, and the moved stop-loss must cover those 6, not the
  // original 10.
  Object.assign(stop!, { quantity: 6, status: 'new' });
  const { order } = await account.modify(stop!.id, { price: 50 });
  expect(order).toMatchObject({ totalQuantity: 6, auxPrice: 50 });
  // `assertExitFits` refuses this while the body is built: 11 shares can't leave an entry of 10.
  const oversized = account.submit({ limitPrice: 100, stopLossPercent: 5, stopLossQuantity: 11 });
  await expect(oversized).rejects.toThrow('10 AAPL at most');
});

test('a changed entry keeps the stop-loss that the user has moved', async () => {
  const exits = { takeProfitPrice: 9000, stopLossTriggerPrice: 60 };
  const { orders } = await account.submit({ limitPrice: 100, ...exits });
  const [entry, target, stop] = orders.map(({ orderId }) => recordOf(orderId));
  const { order: moved } = await account.modify(stop!.id, { price: 80 });
  // Alpaca may go on to list the leg as it was.
  entry!.legs = [target!, stop!, recordOf(moved!.orderId)];
  // Both the old stop-loss at 60 and the moved one at 80 are among the legs now. Repeating the
  // entry with the first would undo the user's change.
  const changed = await account.modify(entry!.id, { price: 101 });
  expect(changed.orders).toMatchObject([{ lmtPrice: 101 }, { lmtPrice: 9000 }, { auxPrice: 80 }]);
});

test('a changed entry doesn’t get its cancelled exits back', async () => {
  const exits = { takeProfitPrice: 9000, stopLossTriggerPrice: 60 };
  const { orders } = await account.submit({ limitPrice: 100, ...exits });
  await account.cancel(orders[1]!.orderId);
  const changed = await account.modify(orders[0]!.orderId, { price: 101 });
  // The array must match in length too, so this also shows that the stop-loss went with the
  // cancelled take-profit.
  expect(changed.orders).toMatchObject([{ lmtPrice: 101 }]);
});

test('a take-profit from Alpaca’s own site is moved without its stop-loss being away', async () => {
  account.alpaca.hold('AAPL', 10, 50);
  const exits = { takeProfitPrice: 9000, stopLossTriggerPrice: 60 };
  const { orders } = await account.submit({ limitPrice: 100, ...exits });
  const [entry, target, stop] = orders.map(({ orderId }) => recordOf(orderId));
  // Such a pair has no entry.
  account.alpaca.orders.splice(account.alpaca.orders.indexOf(entry!), 1);
  // The take-profit becomes the parent and the stop-loss its leg, linked in both directions.
  Object.assign(target!, { parent: null, legs: [stop], status: 'new' });
  stop!.parent = target!;
  await account.modify(target!.id, { price: 8000 });
  // The same record is still held, so the stop-loss wasn't cancelled and sent again, which would
  // have left the shares unprotected for a while.
  expect(stop!.status).toBe('held');
  expect((await account.trades()).openOrders).toMatchObject([
    { lmtPrice: 8000, totalQuantity: 10 },
    { orderId: stop!.id, auxPrice: 60 },
  ]);
});

test('before the open, an entry can be changed, but no stop-loss', async () => {
  account.alpaca.hold('AAPL', 10, 50);
  account.clock.now = Date.parse('2026-12-16T22:00:00Z');
  const [entry, stop] = [
    await account.submit({ limitPrice: 100, stopLossTriggerPrice: 60 }),
    await account.submit({ side: 'sell', orderType: 'stop', stopPrice: 70 }),
  ];
  // The accepted entry can be changed because it isn't replaced in place. Its new quantity of 5
  // carries over to the stop-loss.
  const changed = await account.modify(entry.orders[0]!.orderId, { price: 101, quantity: 5 });
  expect(changed.orders).toMatchObject([
    { lmtPrice: 101, totalQuantity: 5, status: 'Accepted' },
    { auxPrice: 60, totalQuantity: 5, status: 'Held' },
  ]);
  const moving = account.modify(stop.orders[0]!.orderId, { price: 71 });
  // A strategy that moves its stop-loss then tries again.
  const delay = { code: 'ALPACA_WAITS_FOR_OPEN', outcome: 'notSent' };
  // `notSent` tells the caller that nothing has changed, so trying again can't double the order.
  await expect(moving).rejects.toMatchObject(delay);
});

test('an order that Alpaca takes neither changed nor as it was is reported as gone', async () => {
  const { orders } = await account.submit({ limitPrice: 100 });
  const tooMany = { status: 429, body: '{"message":"too many requests."}' };
  // The first failure hits the changed order, the second the attempt to restore the old one.
  for (let count = 0; count < 2; count += 1)
    account.alpaca.failNext(tooMany, ({ method }) => method === 'POST');
  const changing = account.modify(orders[0]!.orderId, { price: 101 });
  await expect(changing).rejects.toMatchObject({ code: 'ALPACA_ORDER_GONE' });
  expect(await account.trades()).toMatchObject({ openCount: 0 });
});

test('an entry never looks cancelled while it is changed', async () => {
  const { orders } = await account.submit({ limitPrice: 100 });
  const readings: ReturnType<typeof account.trades>[] = [];
  // At each step of the change.
  account.alpaca.failNext({ status: 500, body: '' }, ({ method, path }) => {
    // `trades` sends GET requests of its own. Without this condition, each reading would set off
    // further readings without end.
    if (method !== 'GET' || path.startsWith('/v2/orders/')) readings.push(account.trades());
    return false;
  });
  await account.modify(orders[0]!.orderId, { price: 101 });
  const counts = (await Promise.all(readings)).map(({ openCount }) => openCount);
  // A 0 would mean a gap without an entry, a 2 that the old and the new one were listed together.
  expect(new Set(counts)).toEqual(new Set([1]));
});

describe('while Alpaca takes its time', () => {
  test.each([5_000, 60_000])(
    'an entry that fills during its change buys no more than it was for (%s ms)',
    async (delayMs) => {
      account.alpaca.setLiquidity(0);
      // The limit is well above the ask, so only the missing liquidity keeps the entry from
      // filling.
      const limitPrice = Math.ceil(account.quoteOf('AAPL').ask) + 5;
      const terms = { quantity: 100, limitPrice, stopLossTriggerPrice: 60 };
      const { orders } = await account.submit(terms);
      account.alpaca.delayConfirmations(delayMs);
      // The first shares are filled two seconds after the change.
      const fillsFrom = account.clock.now + 2_000;
      const fill = () => void (account.clock.now >= fillsFrom && account.fill(40));
      // On the first call, shares are filled and the next GET fails, so the change loses sight of
      // the order just then. Afterwards the hook only fills, which limits the failure to one.
      account.beforeConfirmation = () => {
        fill();
        account.alpaca.failNext({ status: 429, body: '{}' }, ({ method }) => method === 'GET');
        account.beforeConfirmation = fill;
      };
      // Success and failure are both acceptable here; only the final position counts.
      await account.modify(orders[0]!.orderId, { price: limitPrice + 1 }).catch(() => undefined);
      // The 100 seconds outlast even the delay of 60, so late confirmations and fills still show
      // up in the position.
      for (let count = 0; count < 100; count += 1) {
        account.clock.now += 1_000;
        fill();
      }
      const { positions } = await account.positions();
      expect(positions[0]!.position).toBeLessThanOrEqual(100);
    },
  );

  test.each([
    ['take-profit', 3_000],
    ['stop-loss', 3_000],
    ['take-profit', 60_000],
    ['stop-loss', 60_000],
  ])('a %s is moved while 20 of 100 shares are sold (%s ms)', async (role, delayMs) => {
    const exits = { takeProfitPrice: 9000, stopLossTriggerPrice: 60 };
    const bracket = await account.submit({ quantity: 100, orderType: 'market', ...exits });
    const [entry, target, stop] = bracket.orders.map(({ orderId }) => recordOf(orderId));
    await expect.poll(() => entry!.status).toBe('filled');
    // Set only after the entry has filled, since the entry itself needs liquidity.
    account.alpaca.setLiquidity(0);
    account.alpaca.delayConfirmations(delayMs);
    let isSold = false;
    // A sell limit of 1 makes the take-profit fillable for a moment, so exactly 20 shares are sold
    // between the request and its confirmation. The flag keeps later confirmations from selling
    // more.
    account.beforeConfirmation = () => {
      if (isSold) return;
      isSold = true;
      target!.limitPrice = 1;
      account.fill(20);
      target!.limitPrice = 9000;
    };
    const moved = role === 'stop-loss' ? stop! : target!;
    const moving = account.modify(moved.id, { price: role === 'stop-loss' ? 61 : 9001 });
    // With this delay the change gives up waiting and reports an unknown outcome, but the exits
    // must still end up right.
    if (delayMs === 60_000)
      await expect(moving).rejects.toMatchObject({
        outcome: 'unknown',
        code: 'ALPACA_CHANGE_SLOW',
      });
    else await moving;
    const open = async () =>
      (await account.trades()).openOrders.map((order) => `${order.role} ${order.remaining}`).sort();
    // Of 100 shares 20 are sold, so both exits must cover the other 80, whichever was moved and
    // however long it took.
    await expect.poll(open).toEqual(['stop-loss 80', 'take-profit 80']);
  });
});
