import { EventName, IBApi, OrderAction, OrderType, SecType } from '@stoqey/ib';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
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
  startService,
  submit,
  ticket,
  typedOrder,
} from './ib-service-fixture';

runServiceForEachTest();

test('a rejected change is reported, and the order stays unchanged', async () => {
  await submit({ ...ticket, limitPrice: 90 });
  gateway.refuseNext({ code: 201, text: 'Order rejected - reason:too far from the market' });
  expect(await service.ask('modify_order', { orderId: 1, price: 91 })).toMatchObject({
    success: false,
    error: expect.stringContaining('too far from the market') as string,
  });
  expect(await openOrders()).toMatchObject([{ orderId: 1, lmtPrice: 90 }]);
  await service.ask('cancel_order', { orderId: 1 });
  // The refusal concerned a change and not a new order, so it leaves no refused order behind.
  expect(await readTrades()).toMatchObject({ openCount: 0, refusedOrders: [] });
});

describe('when the quantity of an entry changes', () => {
  // In the order entry, limit exit, stop.
  const quantities = async () => (await openOrders()).map(({ totalQuantity }) => totalQuantity);
  const resize = (quantity: number, price = 99) =>
    service.ask('modify_order', { orderId: 1, price, quantity });
  const submitBracket = (stopLossQuantity: number) =>
    submit({ ...ticket, ...exits, limitPrice: 99, stopLossQuantity });

  // An exit that covered the whole entry follows it both ways. A smaller one keeps its size unless
  // the entry falls below it: a stop of 50 stays at 50 for an entry of 60, but shrinks to 10 for
  // an entry of 10.
  test.each([
    [100, 150, [150, 150, 150]],
    [50, 60, [60, 60, 50]],
    [50, 10, [10, 10, 10]],
  ])('with a stop of %i, changing 100 to %i leaves %j', async (stop, wanted, expected) => {
    await submitBracket(stop);
    expect(await resize(wanted)).toMatchObject({ success: true });
    expect(await quantities()).toEqual(expected);
  });

  test('a reduced entry that fills immediately ends flat, not short', async () => {
    await submitBracket(100);
    // The new price of 100 lets the entry of 10 fill immediately. Had the exits still covered 100
    // shares, the sale at 110 would leave the account 90 short.
    expect(await resize(10, 100)).toMatchObject({ success: true });
    gateway.setPrice('AAPL', 110);
    await vi.waitFor(async () => expect(await quantities()).toEqual([]));
    expect(await readAccount()).toMatchObject({ positions: [] });
  });

  test.each(['MANUAL-1', 'MANUAL-1-SL'])(
    'a rejected %s reverts the whole change',
    async (orderRef) => {
      await submitBracket(100);
      // The orderRef selects which order of the group is refused: once the entry itself, once its
      // stop. Either way all three must be back at 100.
      gateway.refuseNext({ code: 201, text: 'Not today.', orderRef });
      expect(await resize(10)).toMatchObject({ success: false, error: 'Not today.' });
      expect(await quantities()).toEqual([100, 100, 100]);
    },
  );

  test('an exit that could not be increased is reported', async () => {
    await submitBracket(100);
    // Here the refused order is a stop that should grow from 100 to 150, so the answer must say
    // that it may still cover the old quantity.
    gateway.refuseNext({ code: 201, text: 'Not today.', orderRef: 'MANUAL-1-SL' });
    expect((await resize(150)).error).toContain('an exit may still cover only 100 shares');
  });
});

test('an exit keeps what is left of it, and a new one never covers more than its entry', async () => {
  const change = (orderId: number, terms: object) =>
    service.ask('modify_order', { orderId, ...terms });
  const stop = async () => (await openOrders()).find(({ role }) => role === 'stop-loss');

  await submit({ ...ticket, ...exits, limitPrice: 99 });
  gateway.setPrice('AAPL', 99);
  // Only 40 of the 100 shares can be sold at 110, so the stop has to shrink to the remaining 60.
  gateway.setLiquidity(40);
  gateway.setPrice('AAPL', 110);
  // Prevents further fills, which would alter the quantity during the checks below.
  gateway.setLiquidity(0);
  await vi.waitFor(async () => expect(await stop()).toMatchObject({ totalQuantity: 60 }));

  // A new price alone keeps the 60 shares, and a new quantity alone keeps the price of 96. The
  // quantity may then rise again to the 60 that are left.
  expect(await change(3, { price: 96 })).toMatchObject({ order: { totalQuantity: 60 } });
  expect(await change(3, { quantity: 50 })).toMatchObject({ order: { auxPrice: 96 } });
  expect(await change(3, { quantity: 60 })).toMatchObject({ order: { totalQuantity: 60 } });
  // A stop for 101 shares would exceed the entry of 100, so the whole ticket is refused.
  expect(await submit({ ...ticket, ...exits, stopLossQuantity: 101 })).toMatchObject({
    success: false,
    error: expect.stringContaining('100 AAPL at most') as string,
  });
});

describe('two orders with the same id', () => {
  const contract = { symbol: 'MSFT', secType: SecType.STK, exchange: 'SMART', currency: 'USD' };
  const order = {
    action: OrderAction.BUY,
    orderType: OrderType.LMT,
    totalQuantity: 5,
    lmtPrice: 150,
    transmit: true,
  };
  let other: IBApi;

  beforeEach(async () => {
    await submit({ ...ticket, limitPrice: 90 });
    other = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId: 7 });
    other.on(EventName.error, () => undefined);
    const ready = new Promise((resolve) => other.once(EventName.nextValidId, resolve));
    other.connect();
    await ready;
    // This client counts its own ids, so its order gets id 1 just like the one of the service.
    other.placeOrder(1, contract, order);
    await vi.waitFor(() => expect(gateway.orders).toHaveLength(2));
  });
  afterEach(() => void other.disconnect());

  // The id under which the service lists the order, which may differ from the one at the Gateway.
  const idOf = async (symbol: string) =>
    (await openOrders()).find((one) => one.symbol === symbol)!.orderId;
  const statuses = () => gateway.orders.map(({ symbol, status }) => `${symbol} ${status}`);

  test('are distinguished, and each is cancelled by its own client', async () => {
    expect(gateway.orders.map(({ orderId }) => orderId)).toEqual([1, 1]);
    const foreign = await idOf('MSFT');
    // While client 7 is connected, the service cannot act in its name and says who owns the order.
    expect(await service.ask('cancel_order', { orderId: foreign })).toMatchObject({
      success: false,
      error: expect.stringContaining('another program (API client 7)') as string,
    });
    // Id 1 must mean the service's own order, although the foreign one has the same id at the
    // Gateway.
    expect(await service.ask('cancel_order', { orderId: 1 })).toMatchObject({ success: true });
    expect(statuses()).toEqual(['AAPL Cancelled', 'MSFT Submitted']);

    other.disconnect();
    // Only when the Gateway has noticed the disconnection is id 7 free for the service to use.
    await vi.waitFor(() => expect(gateway.connectedClients()).not.toContain(7));
    const changed = await service.ask('modify_order', { orderId: foreign, price: 151 });
    expect(changed).toMatchObject({ success: true, order: { orderId: foreign, lmtPrice: 151 } });
    // The last 7 is the change: it was sent under the owner's client id, so the Gateway altered
    // the existing order.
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

  // Orders typed into TWS belong to client 0. The service either listens with that id itself or,
  // listening as 101, has to borrow it.
  test.each([
    ['borrowed for it', 101],
    ['of the service', 0],
  ])('include those entered in TWS, with its client id %s', async (_, listeningClient) => {
    await service.stop();
    startService({ listeningClient });
    for (const lmtPrice of [210, 211, 212]) {
      gateway.placeManually({ ...typedOrder, symbol: 'AAPL', action: 'SELL', lmtPrice });
    }
    // The order at 211 comes first because it is the one to change; the other two are cancelled.
    const [changed, ...cancelled] = await Promise.all(
      [211, 210, 212].map(async (price) => {
        return (await openOrders()).find((one) => one.lmtPrice === price)!.orderId;
      }),
    );
    // All three commands are sent without waiting for each other, so they need client id 0 at the
    // same time.
    const answers = await Promise.all([
      service.ask('modify_order', { orderId: changed, price: 221 }),
      ...cancelled.map((orderId) => service.ask('cancel_order', { orderId })),
    ]);
    expect(answers).toMatchObject(Array(3).fill({ success: true }));
    const typed = gateway.orders.filter(({ clientId }) => clientId === 0);
    // Listed as they were placed: the middle order went from 211 to 221 and kept its position.
    expect(typed.map(({ lmtPrice, status }) => [lmtPrice, status])).toEqual([
      [210, 'Cancelled'],
      [221, 'Submitted'],
      [212, 'Cancelled'],
    ]);
  });
});
