import { EventName, IBApi, OrderAction, OrderType, SecType } from '@stoqey/ib';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { startHelper, type HelperProcess, type Line } from './helper-process';
import { startIbGatewayStandIn, type IbGatewayStandIn } from './index';

const placingClient = 1233;
const ticket = {
  symbol: 'AAPL',
  side: 'buy',
  orderType: 'limit',
  quantity: 100,
  limitPrice: 100,
  stopPrice: null,
  takeProfitPrice: null,
  stopLossTriggerPrice: null,
  stopLossLimitPrice: null,
  stopLossQuantity: null,
  outsideRth: true,
  tif: 'DAY',
  orderRef: 'MANUAL-1',
};
/** The rest of an order that the user types into the workstation. */
const typedOrder = {
  ...{ totalQuantity: 1, orderType: 'LMT', lmtPrice: null, auxPrice: null, tif: 'GTC' },
  ...{ ocaGroup: '', account: '', orderRef: '', parentId: 0, outsideRth: false },
  ...{ goodAfterTime: '', goodTillDate: '' },
};
const exits = { takeProfitPrice: 110, stopLossTriggerPrice: 95, stopLossLimitPrice: 94.95 };

let gateway: IbGatewayStandIn;
let service: HelperProcess;

const startService = (port: number, listeningClient = 101) =>
  startHelper('ib_persistent_service.py', [
    ...['--host', '127.0.0.1', '--port', port, '--client-id', 910],
    ...['--submit-client-id', placingClient, '--cancel-client-id', listeningClient],
  ]);

/** Orders and changes that reached the Gateway, in order. */
const placed = () =>
  gateway.received.filter(({ fields }) => fields[0] === '3').map(({ clientId }) => clientId);
const submit = (payload: Line) => service.ask('submit_manual_order', { payload, timeout: 15 });
const openOrders = async () => {
  const { openOrders } = await service.ask('get_orders');
  return openOrders as Line[];
};

beforeEach(async () => {
  gateway = await startIbGatewayStandIn({ prices: { AAPL: 100, MSFT: 200 } });
  service = startService(gateway.port);
});
afterEach(async () => {
  await service.stop();
  await gateway.stop();
});

test('carries a group of orders from its submission to its end', async () => {
  expect(await service.ask('ping')).toEqual({ success: true, connected: true });
  expect(await service.ask('get_positions')).toMatchObject({
    ...{ success: true, accountId: 'DU1234567', positions: [] },
    ...{ netLiquidation: 100_000, buyingPower: 200_000, baseCurrency: 'USD', dailyPnL: 0 },
    ...{ realizedPnL: 0, unrealizedPnL: 0 },
  });

  gateway.setLiquidity(0);
  const answer = await submit({ ...ticket, ...exits });
  expect(answer).toMatchObject({
    ...{ success: true, symbol: 'AAPL', entryLimitPrice: 100, tif: 'DAY', outsideRth: true },
    ...{ ...exits, stopLossQuantity: 100, warnings: [] },
    orders: [
      { orderId: 1, role: 'parent', status: 'Submitted', type: 'LMT', action: 'BUY', filled: 0 },
      { orderId: 2, role: 'take-profit', status: 'PreSubmitted', action: 'SELL', lmtPrice: 110 },
      { orderId: 3, role: 'stop-loss', status: 'PreSubmitted', type: 'STP LMT', auxPrice: 95 },
    ],
  });

  await vi.waitFor(() => expect(service.lines).not.toEqual([]));
  service.lines.length = 0;
  gateway.setLiquidity(40);
  gateway.setPrice('AAPL', 100);
  gateway.setLiquidity(0);
  const push = { event: 'broker_update', payload: { scopes: ['orders', 'positions'] } };
  await vi.waitFor(() => expect(service.lines).toEqual([push]));
  expect((await openOrders())[0]).toMatchObject({ orderId: 1, filled: 40, remaining: 60 });
  expect(await service.ask('get_positions')).toMatchObject({
    positions: [{ symbol: 'AAPL', position: 40, marketPrice: 100, account: 'DU1234567' }],
  });

  gateway.setLiquidity(Infinity);
  gateway.setPrice('AAPL', 100);
  const moved = await service.ask('modify_order', { orderId: 3, price: '94', quantity: 90 });
  expect(moved).toMatchObject({
    success: true,
    order: { orderId: 3, parentId: 1, auxPrice: 94, lmtPrice: 93.95, totalQuantity: 90 },
  });
  expect(await service.ask('cancel_order', { orderId: 2 })).toMatchObject({
    success: true,
    status: 'Cancelled',
  });
  gateway.setPrice('AAPL', 94);
  const trades = await service.ask('get_daily_trades');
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
  expect(placed()).toEqual(Array(4).fill(placingClient));
  expect(service.complaints()).toBe('');
});

test('takes orders that are sent at the same moment', async () => {
  const orders = ['A', 'B', 'C'].map((orderRef) => ({ ...ticket, ...exits, orderRef }));
  const answers = await Promise.all([...orders, { ...ticket, orderRef: 'D' }].map(submit));
  expect(answers).toMatchObject(Array(4).fill({ success: true }));
  // An accepted order may fill a moment later.
  await expect
    .poll(() => service.ask('get_positions'))
    .toMatchObject({ positions: [{ position: 400 }] });
});

test('reads, once asked and pushed, leave nothing to push', async () => {
  await submit({ ...ticket, limitPrice: 90 });
  await openOrders();
  await new Promise((resolve) => setTimeout(resolve, 300));
  service.lines.length = 0;
  await openOrders();
  await service.ask('get_positions');
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(service.lines).toEqual([]);
});

describe('a refused order', () => {
  test.each([
    ['by IB', ticket, 'The account has too little buying power', { quantity: 50_000 }],
    ['by the Gateway', ticket, 'No security definition has been found', { symbol: 'NOPE' }],
    ['in its last exit', { ...ticket, ...exits }, 'minimum price', { stopLossLimitPrice: 94.955 }],
    ['in its first exit', { ...ticket, ...exits }, 'minimum price', { takeProfitPrice: 110.001 }],
  ])('%s leaves nothing behind', async (_, payload, text, fault) => {
    const answer = await submit({ ...payload, ...fault });
    expect(answer).toMatchObject({
      success: false,
      error: expect.stringContaining(text) as string,
    });
    expect(answer.error).not.toContain('may still have reached');
    gateway.setPrice('AAPL', 99);
    expect(await openOrders()).toEqual([]);
    expect(gateway.orders.filter(({ filled }) => filled > 0)).toEqual([]);
  });
});

test('an exit that IB refuses while the entry trades is told, and the other one stays', async () => {
  gateway.refuseNext({ code: 201, text: 'No stop today.', orderRef: 'MANUAL-1-SL' });
  const market = { ...ticket, ...exits, orderType: 'market', limitPrice: null };
  expect(await submit(market)).toMatchObject({
    success: true,
    orders: [{ status: 'Filled' }, { role: 'take-profit' }, { status: 'Inactive' }],
    warnings: ['The stop-loss order was refused: No stop today.'],
  });
  expect(await openOrders()).toMatchObject([{ role: 'take-profit', lmtPrice: 110 }]);
});

describe('an order that IB makes inactive', () => {
  const market = { ...ticket, orderType: 'market', limitPrice: null };

  test('still works while shares are looked for', async () => {
    gateway.holdShortSales();
    expect(await submit({ ...market, side: 'sell' })).toMatchObject({
      ...{ success: true, orders: [{ status: 'Held', filled: 0 }] },
      warnings: [expect.stringContaining('not immediately available for short sale')],
    });
    expect(await openOrders()).toMatchObject([{ orderId: 1, status: 'Held', remaining: 100 }]);
    gateway.reviveOrders();
    await vi.waitFor(async () => expect(await openOrders()).toEqual([]));
    expect(await service.ask('get_positions')).toMatchObject({ positions: [{ position: -100 }] });
    expect(await service.ask('get_daily_trades')).toMatchObject({ refusedOrders: [] });
  });

  test.each([
    ['at once', () => undefined],
    // The next connection doesn't hear of it, but finds it among the open orders.
    ['while the Gateway restarts', () => gateway.restart()],
  ])('is told with its reason and cancelled, %s', async (_, interrupt) => {
    await submit({ ...ticket, ...exits, limitPrice: 99 });
    gateway.setPrice('AAPL', 99);
    const interrupted = interrupt();
    gateway.refuseNow('MANUAL-1-SL', { code: 201, text: 'No stop today.' });
    await interrupted;
    const [entry, target, stop] = gateway.orders;
    await vi.waitFor(() => expect(stop!.status).toBe('Cancelled'));
    expect([entry!.status, target!.status]).toEqual(['Filled', 'Submitted']);
    const { openOrders: open, refusedOrders } = await service.ask('get_daily_trades');
    expect(open).toMatchObject([{ role: 'take-profit', status: 'Submitted' }]);
    expect(refusedOrders).toMatchObject([
      { orderId: 3, symbol: 'AAPL', action: 'SELL', quantity: 100, role: 'stop-loss' },
    ]);
    if (!interrupted) expect(refusedOrders).toMatchObject([{ reason: 'No stop today.' }]);
    gateway.reviveOrders();
    gateway.setPrice('AAPL', 90);
    expect(await service.ask('get_positions')).toMatchObject({ positions: [{ position: 100 }] });
  });
});

test('another account of the same login stays out of orders and fills', async () => {
  await service.stop();
  await gateway.stop();
  gateway = await startIbGatewayStandIn({
    ...{ prices: { AAPL: 100 }, otherAccountIds: ['DU7654321'] },
  });
  service = startService(gateway.port);
  await service.ask('get_positions');
  await submit({ ...ticket, ...exits });
  const typed = { ...typedOrder, symbol: 'AAPL', account: 'DU7654321' };
  gateway.placeManually({ ...typed, action: 'BUY', lmtPrice: 101 });
  gateway.placeManually({ ...typed, action: 'SELL', lmtPrice: 120 });
  gateway.setPrice('AAPL', 100);
  const trades = await service.ask('get_daily_trades');
  expect(trades).toMatchObject({ openCount: 2, completedCount: 1, executions: [{ orderId: 1 }] });
  expect(trades.openOrders).toMatchObject([{ role: 'take-profit' }, { role: 'stop-loss' }]);
  expect(await service.ask('get_positions')).toMatchObject({ positions: [{ position: 100 }] });
  expect(gateway.orders.map(({ status }) => status)).toEqual([
    ...['Filled', 'Submitted', 'PreSubmitted', 'Filled', 'Submitted'],
  ]);
});

test('a position is known at once, although the portfolio lags behind its stop', async () => {
  await service.stop();
  await gateway.stop();
  gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 }, portfolioLagMs: 3_600_000 });
  gateway.hold('AAPL', 100, 90);
  service = startService(gateway.port);
  await service.ask('get_positions');
  const stop = { ...typedOrder, action: 'SELL', orderType: 'STP', auxPrice: 95 };
  gateway.placeManually({ ...stop, symbol: 'AAPL', totalQuantity: 100 });
  gateway.setPrice('AAPL', 94);
  expect(await service.ask('get_positions')).toMatchObject({ success: true, positions: [] });
});

test('a corrected fill keeps its commission and result', async () => {
  gateway.hold('AAPL', 100, 90);
  await submit({ ...ticket, side: 'sell' });
  gateway.correctLastFill(100.5);
  const { executions } = await service.ask('get_daily_trades');
  expect(executions).toMatchObject([{ price: 100.5, commission: 1, realizedPnL: 999 }]);
});

test('a trailing stop is shown at its price, not at its distance', async () => {
  const trailing = { ...typedOrder, action: 'SELL', orderType: 'TRAIL', auxPrice: 1.5 };
  gateway.placeManually({ ...trailing, symbol: 'AAPL', trailStopPrice: 98.5 });
  expect(await openOrders()).toMatchObject([{ orderType: 'TRAIL', auxPrice: 98.5 }]);
});

test('a change that IB refuses is told, and the order stays as it was', async () => {
  await submit({ ...ticket, limitPrice: 90 });
  gateway.refuseNext({ code: 201, text: 'Order rejected - reason:too far from the market' });
  expect(await service.ask('modify_order', { orderId: 1, price: 91 })).toMatchObject({
    ...{ success: false, error: expect.stringContaining('too far from the market') as string },
  });
  expect(await openOrders()).toMatchObject([{ orderId: 1, lmtPrice: 90 }]);
  await service.ask('cancel_order', { orderId: 1 });
  expect(await service.ask('get_orders')).toMatchObject({ openCount: 0, refusedOrders: [] });
});

describe('when the quantity of an entry changes', () => {
  const quantities = async () => (await openOrders()).map(({ totalQuantity }) => totalQuantity);
  const resize = (quantity: number, price = 99) =>
    service.ask('modify_order', { orderId: 1, price, quantity });
  const submitBracket = (stopLossQuantity: number) =>
    submit({ ...ticket, ...exits, limitPrice: 99, stopLossQuantity });

  test.each([
    [100, 150, [150, 150, 150]],
    [50, 60, [60, 60, 50]],
    [50, 10, [10, 10, 10]],
    [200, 100, [100, 100, 200]],
  ])('with a stop of %i, from 100 to %i, the orders have %j', async (stop, wanted, expected) => {
    await submitBracket(stop);
    expect(await resize(wanted)).toMatchObject({ success: true });
    expect(await quantities()).toEqual(expected);
  });

  test('a smaller entry that fills at once ends flat, not short', async () => {
    await submitBracket(100);
    expect(await resize(10, 100)).toMatchObject({ success: true });
    gateway.setPrice('AAPL', 110);
    await vi.waitFor(async () => expect(await quantities()).toEqual([]));
    expect(await service.ask('get_positions')).toMatchObject({ positions: [] });
  });

  test.each(['MANUAL-1', 'MANUAL-1-SL'])('a refusal of %s undoes it all', async (orderRef) => {
    await submitBracket(100);
    gateway.refuseNext({ code: 201, text: 'Not today.', orderRef });
    expect(await resize(10)).toMatchObject({ success: false, error: 'Not today.' });
    expect(await quantities()).toEqual([100, 100, 100]);
  });

  test('an exit that could not grow is reported', async () => {
    await submitBracket(100);
    gateway.refuseNext({ code: 201, text: 'Not today.', orderRef: 'MANUAL-1-SL' });
    expect((await resize(150)).error).toContain('an exit may still cover only 100 shares');
  });
});

describe('when the Gateway goes away', () => {
  test('an order without an answer is told as uncertain and never sent again', async () => {
    await service.ask('ping');
    gateway.fallSilent();
    const answer = submit({ ...ticket, limitPrice: 90 });
    await vi.waitFor(() => expect(placed()).toHaveLength(1));
    await gateway.restart(300);
    expect(await answer).toMatchObject({
      success: false,
      error: expect.stringMatching(/peer closed connection.*may still have reached/) as string,
    });
    gateway.fallSilent(false);
    // Refused while it is down, and taken up again by itself.
    await vi.waitFor(async () => expect(await openOrders()).toHaveLength(1));
    await vi.waitFor(() => expect(gateway.connectedClients()).toHaveLength(3));
    expect(placed()).toHaveLength(1);
    expect(await submit({ ...ticket, limitPrice: 91 })).toMatchObject({
      orders: [{ orderId: 2, status: 'Submitted' }],
    });
    expect(service.complaints()).toContain('peer closed connection');
  });

  test('commands fail at once, and nothing is sent later', async () => {
    await gateway.stop();
    await vi.waitFor(async () =>
      expect(await service.ask('ping')).toMatchObject({
        success: false,
        error: expect.stringContaining('API connection failed') as string,
      }),
    );
    expect(await submit(ticket)).toMatchObject({ success: false });
    gateway = await startIbGatewayStandIn({ port: gateway.port, prices: { AAPL: 100 } });
    await vi.waitFor(async () =>
      expect(await service.ask('ping')).toMatchObject({ connected: true }),
    );
    expect(placed()).toEqual([]);
  });

  test('its lost link to IB counts as no connection until it is back', async () => {
    await service.ask('ping');
    gateway.announce(1100, 'Connectivity between IB and the workstation has been lost.');
    const lost = expect.stringContaining('Not connected to IB: Connectivity') as string;
    await vi.waitFor(async () => expect(await service.ask('ping')).toMatchObject({ error: lost }));
    gateway.announce(1102, 'Connectivity has been restored - data maintained.');
    await vi.waitFor(async () =>
      expect(await service.ask('ping')).toMatchObject({ connected: true }),
    );
  });
});

describe('two orders with one number', () => {
  const contract = { symbol: 'MSFT', secType: SecType.STK, exchange: 'SMART', currency: 'USD' };
  const order = {
    ...{ action: OrderAction.BUY, orderType: OrderType.LMT, totalQuantity: 5 },
    ...{ lmtPrice: 150, transmit: true },
  };
  let other: IBApi;

  beforeEach(async () => {
    await submit({ ...ticket, limitPrice: 90 });
    other = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId: 7 });
    other.on(EventName.error, () => undefined);
    const ready = new Promise((resolve) => other.once(EventName.nextValidId, resolve));
    other.connect();
    await ready;
    other.placeOrder(1, contract, order);
    await vi.waitFor(() => expect(gateway.orders).toHaveLength(2));
  });
  afterEach(() => void other.disconnect());

  const idOf = async (symbol: string) =>
    (await openOrders()).find((one) => one.symbol === symbol)!.orderId;
  const statuses = () => gateway.orders.map(({ symbol, status }) => `${symbol} ${status}`);

  test('are told apart, and each is cancelled as its own client', async () => {
    expect(gateway.orders.map(({ orderId }) => orderId)).toEqual([1, 1]);
    const foreign = await idOf('MSFT');
    expect(await service.ask('cancel_order', { orderId: foreign })).toMatchObject({
      success: false,
      error: expect.stringContaining('another program (API client 7)') as string,
    });
    expect(await service.ask('cancel_order', { orderId: 1 })).toMatchObject({ success: true });
    expect(statuses()).toEqual(['AAPL Cancelled', 'MSFT Submitted']);

    other.disconnect();
    await vi.waitFor(() => expect(gateway.connectedClients()).not.toContain(7));
    const changed = await service.ask('modify_order', { orderId: foreign, price: 151 });
    expect(changed).toMatchObject({ success: true, order: { orderId: foreign, lmtPrice: 151 } });
    expect(placed()).toEqual([placingClient, 7, 7]);
    expect(await service.ask('cancel_order', { orderId: foreign })).toMatchObject({
      success: true,
    });
    expect(statuses()).toEqual(['AAPL Cancelled', 'MSFT Cancelled']);
    expect(await service.ask('cancel_order', { orderId: foreign })).toMatchObject({
      success: false,
      error: expect.stringContaining('is not open any more') as string,
    });
  });

  test.each([
    ['borrowed for it', 101],
    ['of the service', 0],
  ])('include those of the workstation, with its client id %s', async (_, listeningClient) => {
    await service.stop();
    service = startService(gateway.port, listeningClient);
    for (const lmtPrice of [210, 211, 212]) {
      gateway.placeManually({ ...typedOrder, symbol: 'AAPL', action: 'SELL', lmtPrice });
    }
    const [changed, ...cancelled] = await Promise.all(
      [211, 210, 212].map(async (price) => {
        return (await openOrders()).find((one) => one.lmtPrice === price)!.orderId;
      }),
    );
    const answers = await Promise.all([
      service.ask('modify_order', { orderId: changed, price: 221 }),
      ...cancelled.map((orderId) => service.ask('cancel_order', { orderId })),
    ]);
    expect(answers).toMatchObject(Array(3).fill({ success: true }));
    const typed = gateway.orders.filter(({ clientId }) => clientId === 0);
    expect(typed.map(({ lmtPrice, status }) => [lmtPrice, status])).toEqual([
      [210, 'Cancelled'],
      [221, 'Submitted'],
      [212, 'Cancelled'],
    ]);
  });
});

test('passes on why a read-only Gateway tells no orders', async () => {
  gateway.refuseOrderReads();
  await gateway.restart();
  await vi.waitFor(() => expect(gateway.connectedClients()).toHaveLength(3));
  expect(await service.ask('get_orders')).toMatchObject({
    ...{ success: false, code: 321 },
    error: expect.stringContaining('Read-Only mode') as string,
  });
  expect(await service.ask('get_positions')).toMatchObject({ success: true });
});

test('takes a client id that another program holds as soon as it is free', async () => {
  await service.stop();
  const holder = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId: 910 });
  const ready = new Promise((resolve) => holder.once(EventName.nextValidId, resolve));
  holder.connect();
  await ready;
  service = startService(gateway.port);
  expect(await service.ask('ping')).toMatchObject({
    ...{ success: false, code: 326 },
    error: expect.stringContaining('client id is already in use') as string,
  });
  holder.disconnect();
  await vi.waitFor(async () =>
    expect(await service.ask('ping')).toMatchObject({ connected: true }),
  );
});

test('gives the fills since a time, and ends with its standard input', async () => {
  const ended = vi.fn();
  void service.ended.then(ended);
  await submit({ ...ticket, orderType: 'market', limitPrice: null, outsideRth: false });
  const since = (sinceTime: string | null, overlapSeconds: number) =>
    service.ask('get_executions_since', { sinceTime, overlapSeconds });
  const soon = new Date(Date.now() + 60_000).toISOString();
  expect(await since(null, 900)).toMatchObject({ success: true, count: 1 });
  expect(await since(soon, 900)).toMatchObject({ count: 1 });
  expect(await since(soon, 10)).toMatchObject({ count: 0, executions: [] });
  service.closeInput();
  await vi.waitFor(() => expect(ended).toHaveBeenCalledWith(0));
});
