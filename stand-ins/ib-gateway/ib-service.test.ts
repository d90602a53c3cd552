import { expect, test, vi } from 'vitest';
import type { Line } from './helper-process';
import {
  exits,
  gateway,
  openOrders,
  placed,
  placingClient,
  readAccount,
  readTrades,
  runServiceForEachTest,
  service,
  startGateway,
  startService,
  stopBoth,
  submit,
  ticket,
  typedOrder,
} from './ib-service-fixture';

runServiceForEachTest();

test('submits, changes, fills and cancels a bracket', async () => {
  expect(await service.ask('ping')).toEqual({ success: true, connected: true });
  expect(await service.ask('get_account')).toMatchObject({ accountId: 'DU1234567' });
  expect(await readAccount()).toMatchObject({
    success: true,
    accountId: 'DU1234567',
    positions: [],
    netLiquidation: 100_000,
    buyingPower: 200_000,
    baseCurrency: 'USD',
    dailyPnL: 0,
    realizedPnL: 0,
    unrealizedPnL: 0,
  });

  // The limit equals the price, so without this the entry would fill before its open state could
  // be checked.
  gateway.setLiquidity(0);
  const answer = await submit({ ...ticket, ...exits });
  expect(answer).toMatchObject({
    success: true,
    warnings: [],
    orders: [
      { orderId: 1, role: 'parent', status: 'Submitted', type: 'LMT', action: 'BUY', filled: 0 },
      { orderId: 2, role: 'take-profit', status: 'PreSubmitted', action: 'SELL', lmtPrice: 110 },
      { orderId: 3, role: 'stop-loss', status: 'PreSubmitted', type: 'STP LMT', auxPrice: 95 },
    ],
  });

  await vi.waitFor(() => expect(service.lines).not.toEqual([]));
  // Setting the length empties the array that the helper keeps filling, so what is found below was
  // pushed later.
  service.lines.length = 0;
  // Lets exactly 40 of the 100 shares fill: the price sets off the matching, and the liquidity
  // goes back to 0 so that nothing more fills meanwhile.
  gateway.setLiquidity(40);
  gateway.setPrice('AAPL', 100);
  gateway.setLiquidity(0);
  // A slow machine may announce the bracket itself only now.
  await vi.waitFor(() => expect(service.lines).toContainEqual({ event: 'broker_update' }));
  await vi.waitFor(async () =>
    expect((await openOrders())[0]).toMatchObject({ orderId: 1, filled: 40, remaining: 60 }),
  );
  expect(await readAccount()).toMatchObject({
    positions: [{ symbol: 'AAPL', position: 40, marketPrice: 100, account: 'DU1234567' }],
  });

  gateway.setLiquidity(Infinity);
  gateway.setPrice('AAPL', 100);
  // One price moves both parts of the stop-limit order: the trigger goes from 95 to 94, and the
  // limit keeps its distance of 0.05, from 94.95 to 93.95.
  const moved = await service.ask('modify_order', { orderId: 3, price: 94, quantity: 90 });
  expect(moved).toMatchObject({
    success: true,
    order: { orderId: 3, parentId: 1, auxPrice: 94, lmtPrice: 93.95, totalQuantity: 90 },
  });
  expect(await service.ask('cancel_order', { orderId: 2 })).toMatchObject({
    success: true,
    status: 'Cancelled',
  });
  // Reaches the moved trigger, so 90 shares are sold. With the entry filled and the take-profit
  // cancelled, three orders are completed and none is open.
  gateway.setPrice('AAPL', 94);
  const trades = await readTrades();
  expect(trades).toMatchObject({ openCount: 0, completedCount: 3 });
  expect(trades.completedOrders).toMatchObject([
    { orderId: 1, status: 'Filled', filled: 100, avgFillPrice: 100, role: 'parent' },
    { orderId: 2, status: 'Cancelled', filled: 0 },
    { orderId: 3, status: 'Filled', filled: 90, avgFillPrice: 94 },
  ]);
  expect(trades.executions).toMatchObject([
    { orderId: 1, action: 'BUY', quantity: 40, price: 100, commission: 1, realizedPnL: null },
    { orderId: 1, action: 'BUY', quantity: 60, cumQty: 100, orderRef: 'MANUAL-1' },
    { orderId: 3, action: 'SELL', quantity: 90, price: 94, orderRef: 'MANUAL-1-SL' },
  ]);
  // Three orders of the bracket and one change make four messages, and they come from the client
  // that places orders. The cancellation isn't among them.
  expect(placed()).toEqual(Array(4).fill(placingClient));
  expect(service.complaints()).toBe('');
});

test('accepts concurrent orders', async () => {
  const orders = ['A', 'B', 'C'].map((orderRef) => ({ ...ticket, ...exits, orderRef }));
  // map also passes an index, which submit ignores as it takes one parameter. Each order has its
  // own orderRef, so the four are told apart, and together they buy 4 × 100 = 400 shares.
  const answers = await Promise.all([...orders, { ...ticket, orderRef: 'D' }].map(submit));
  expect(answers).toMatchObject(Array(4).fill({ success: true }));
  // An accepted order may fill a moment later.
  await expect.poll(readAccount).toMatchObject({ positions: [{ position: 400 }] });
});

test('pushes nothing about orders that the service has already returned', async () => {
  await submit({ ...ticket, limitPrice: 90 });
  await openOrders();
  // The first pause lets late notices of the new order arrive before the list is emptied. The
  // second gives unwanted ones time to show up after the two reads.
  await new Promise((resolve) => setTimeout(resolve, 300));
  service.lines.length = 0;
  await openOrders();
  await readAccount();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(service.lines).toEqual([]);
});

test('ignores orders and fills of another account of the same login', async () => {
  await stopBoth();
  await startGateway({ otherAccountIds: ['DU7654321'] });
  startService();
  await readAccount();
  await submit({ ...ticket, ...exits });
  const typed = { ...typedOrder, symbol: 'AAPL', account: 'DU7654321' };
  // The purchase at 101 fills and the sale at 120 stays open, so the other account has one order
  // of each kind that could leak into the answers. The Gateway holds five orders, and the service
  // must show three.
  gateway.placeManually({ ...typed, action: 'BUY', lmtPrice: 101 });
  gateway.placeManually({ ...typed, action: 'SELL', lmtPrice: 120 });
  gateway.setPrice('AAPL', 100);
  const trades = await readTrades();
  expect(trades).toMatchObject({ openCount: 2, completedCount: 1, executions: [{ orderId: 1 }] });
  expect(trades.openOrders).toMatchObject([{ role: 'take-profit' }, { role: 'stop-loss' }]);
  expect(await readAccount()).toMatchObject({ positions: [{ position: 100 }] });
  expect(gateway.orders.map(({ status }) => status)).toEqual([
    'Filled',
    'Submitted',
    'PreSubmitted',
    'Filled',
    'Submitted',
  ]);
});

test('updates a position at once, although the portfolio lags behind its stop', async () => {
  await stopBoth();
  // The portfolio lags by an hour, far longer than the test runs. The empty list of positions can
  // therefore come only from the fill of the stop, which 94 sets off.
  await startGateway({ portfolioLagMs: 3_600_000 });
  gateway.hold('AAPL', 100, 90);
  startService();
  await readAccount();
  const stop = { ...typedOrder, action: 'SELL', orderType: 'STP', auxPrice: 95 };
  gateway.placeManually({ ...stop, symbol: 'AAPL', totalQuantity: 100 });
  gateway.setPrice('AAPL', 94);
  expect(await readAccount()).toMatchObject({ success: true, positions: [] });
});

test('a corrected fill keeps its commission and realized P&L', async () => {
  gateway.hold('AAPL', 100, 90);
  await submit({ ...ticket, side: 'sell' });
  // The sale made (100 - 90) × 100 - 1 = 999, and the corrected fill keeps that figure although
  // its price is now 100.5. Listing the correction before the original checks that the service
  // doesn't rely on their order.
  gateway.correctLastFill(100.5, { isListedFirst: true });
  const corrected = [{ price: 100.5, commission: 1, realizedPnL: 999 }];
  expect(await readTrades()).toMatchObject({ executions: corrected });
  // One that has heard of neither before.
  await service.stop();
  // The new process has to match the correction, the commission and the profit from what the
  // Gateway lists.
  startService();
  expect(await readTrades()).toMatchObject({ executions: corrected });
});

test('says how much of an entry has filled, also while it is being cancelled', async () => {
  gateway.setLiquidity(0);
  await submit({ ...ticket, ...exits });
  // Setting the liquidity back to 0 ends the matching after the given number of shares.
  const fillMore = (shares: number) => {
    gateway.setLiquidity(shares);
    gateway.setPrice('AAPL', 100);
    gateway.setLiquidity(0);
  };
  fillMore(30);
  expect((await openOrders())[0]).toMatchObject({ filled: 30, remaining: 70 });
  // These shares come when the last reading is over.
  fillMore(20);
  await service.ask('cancel_order', { orderId: 1 });
  // Account and trades come from one answer and must agree: 30 + 20 = 50 shares are held, and the
  // cancelled entry reports 50 filled and 50 remaining, not the 30 of the earlier reading.
  const { account, trades } = await service.ask('read_account');
  expect(account).toMatchObject({ positions: [{ position: 50 }] });
  expect((trades as Line).completedOrders).toContainEqual(
    expect.objectContaining({ orderId: 1, status: 'Cancelled', filled: 50, remaining: 50 }),
  );
});

test('shows a trailing stop at its price, not its distance', async () => {
  // auxPrice is the distance here: 100 - 1.5 = 98.5, and the service must show that price in the
  // same field.
  const trailing = { ...typedOrder, action: 'SELL', orderType: 'TRAIL', auxPrice: 1.5 };
  gateway.placeManually({ ...trailing, symbol: 'AAPL', trailStopPrice: 98.5 });
  expect(await openOrders()).toMatchObject([{ orderType: 'TRAIL', auxPrice: 98.5 }]);
});

test('returns the fills since a time, and exits when its standard input closes', async () => {
  const ended = vi.fn();
  // The promise settles when the process ends, so it isn't awaited; the spy records the exit code
  // for the check at the end.
  void service.ended.then(ended);
  await submit({ ...ticket, orderType: 'market', limitPrice: null, outsideRth: false });
  const since = (sinceTime: string | null, overlapSeconds: number) =>
    service.ask('get_executions_since', { sinceTime, overlapSeconds });
  // The overlap is subtracted from the given time. A minute ahead less 900 seconds lies 840
  // seconds in the past and includes the fill; less 10 seconds it is still 50 seconds in the
  // future, and nothing matches.
  const soon = new Date(Date.now() + 60_000).toISOString();
  expect(await since(null, 900)).toMatchObject({ success: true, count: 1 });
  expect(await since(soon, 900)).toMatchObject({ count: 1 });
  expect(await since(soon, 10)).toMatchObject({ count: 0, executions: [] });
  service.closeInput();
  await vi.waitFor(() => expect(ended).toHaveBeenCalledWith(0));
});
