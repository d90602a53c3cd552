/** Exits through the assembled server, at the stand-ins of both brokers. */
import { expect, onTestFinished, test } from 'vitest';
import type {
  AccountSnapshot,
  BrokerOrder,
  DailyTradesSnapshot,
} from '../app/shared/broker-records';
import { etToInstant } from '../app/shared/market-time';
import type { PositionExitReply } from '../app/shared/position-exits';
import { startAlpacaStandIn } from '../stand-ins/alpaca';
import { startIbGatewayStandIn } from '../stand-ins/ib-gateway';
import { startMovedClock } from './helpers/moved-clock';
import { startServer } from './helpers/server';

/** An exit replaces the stop-loss only while the market is open. */
const clock = startMovedClock(etToInstant('2026-03-02', '12:00')!);

/**
 * The terms that all sales through the order ticket share here. The quantity and any other order
 * type are added by each test.
 */
const sale = { side: 'sell', closesOnly: true };

/**
 * Starts a server of its own for one broker, with an empty account, and returns the actions of a
 * user on it. The server stops when the test ends, whether or not it passed.
 */
async function openAccount(broker: 'ib' | 'alpaca', env: NodeJS.ProcessEnv) {
  const server = await startServer({ env: { ...env, ...clock.env, BROKER_PROFILE: broker } });
  onTestFinished(() => server.stop());
  const post = async (address: string, body: object) =>
    (await server.call(address, { method: 'POST', body })).body;
  const account = { broker, tradingMode: 'paper' };
  const order = { symbol: 'AAPL', orderType: 'market', tif: 'GTC' };
  // No quantity means the whole position. The terms can replace the order type, but not the side,
  // quantity or reference, which are set after them.
  const close = (orderRef: string, quantity: number | null = null, terms = {}) =>
    post('/api/position-exits', {
      ...order,
      ...terms,
      side: 'sell',
      quantity,
      orderRef,
      account,
    }) as Promise<PositionExitReply>;
  async function read() {
    // The positions are read before the orders, because they tell the server which kind of account
    // it has.
    const { positions } = (await server.call('/api/positions')).body as AccountSnapshot;
    const { openOrders } = (await server.call('/api/orders/daily-trades'))
      .body as DailyTradesSnapshot;
    // Joining leaves a missing price empty, hence the two spaces in "LMT  4" for a take-profit of
    // 4. A stop-loss for 4 with its trigger at 5 reads "STP LMT 5 4".
    const describe = ({ orderType, auxPrice, remaining }: BrokerOrder) =>
      [orderType, auxPrice, remaining].join(' ');
    // An account without positions counts as 0. The tests trade a single symbol, so the first
    // position is the only one.
    return { position: positions[0]?.position ?? 0, orders: openOrders.map(describe) };
  }
  return {
    // Buys with a take-profit and a stop-loss attached, and returns once the position has the
    // expected size, which is smaller than the order if only a part fills. At a price of 100, the
    // usual exits at 900 and 5 are too far away to fill by themselves.
    async buy(quantity: number, filled = quantity, takeProfitPrice = 900) {
      const exits = { takeProfitPrice, stopLossTriggerPrice: 5, stopLossLimitPrice: 4.9 };
      const terms = { quantity, referencePrice: 100, orderRef: `entry-${quantity}` };
      const entry = { ...order, side: 'buy', ...terms, ...exits };
      expect(await post('/api/manual-orders', entry)).toMatchObject({ success: true });
      await expect.poll(async () => (await read()).position).toBe(filled);
    },
    close,
    /** As the order ticket does. */
    order: (terms: object) => post('/api/manual-orders', { ...order, account, ...terms }),
    /** Sends both at once. Either may arrive first, so the one that was sent comes first here. */
    async closeTwice() {
      const replies = await Promise.all([close('first'), close('second')]);
      // A successful reply counts as 1 and a refused one as 0, so the difference puts the
      // successful one first.
      return replies.toSorted((one, other) => Number(other.success) - Number(one.success));
    },
    read,
    restart: () => server.restart(),
    async readRefused() {
      // Like the page. Only the positions tell whether the account is paper or live.
      await read();
      const { body } = await server.call('/api/orders/daily-trades');
      return (body as DailyTradesSnapshot).refusedOrders;
    },
  };
}

test('Interactive Brokers: two exits sell once, and a refused one restores the stop-loss', async () => {
  const gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 } });
  onTestFinished(() => gateway.stop());
  const account = await openAccount('ib', { IB_PORT: String(gateway.port) });
  await account.buy(6);
  const replies = await account.closeTwice();
  // Two empty objects stand for any two orders: here the take-profit and the stop-loss that were
  // in the way of the sale.
  expect(replies).toMatchObject([
    { outcome: 'sent', cancelledOrders: [{}, {}] },
    { outcome: 'refused', code: 'NO_POSITION_LEFT' },
  ]);
  // Had both exits sold, the position would be -6.
  await expect.poll(account.read).toEqual({ position: 0, orders: [] });

  await account.buy(4);
  const halted = { code: 201, text: 'Order rejected - reason: halted' };
  gateway.refuseNext({ orderRef: 'part', ...halted });
  // Selling 3 of 4 is refused, and both exits still cover all 4 afterwards.
  expect(await account.close('part', 3)).toMatchObject({ outcome: 'refused', stopLoss: 'kept' });
  await expect.poll(account.read).toEqual({ position: 4, orders: ['LMT  4', 'STP LMT 5 4'] });
  gateway.refuseNext({ orderRef: 'third', ...halted });
  // Here the whole position was to be sold, so the exits had to go first. After the refusal the
  // stop-loss is placed again, but the take-profit isn't.
  expect(await account.close('third')).toMatchObject({ outcome: 'refused', stopLoss: 'restored' });
  await expect.poll(account.read).toEqual({ position: 4, orders: ['STP LMT 5 4'] });
});

test('Interactive Brokers: a take-profit by hand stands beside the exits, which fit once it has filled', async () => {
  const gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 } });
  onTestFinished(() => gateway.stop());
  const account = await openAccount('ib', { IB_PORT: String(gateway.port) });
  await account.buy(6);
  const target = { orderType: 'limit', limitPrice: 120, quantity: 4 };
  expect(await account.order({ ...sale, ...target })).toMatchObject({ success: true });
  const exits = ['LMT  6', 'STP LMT 5 6'];
  // The three orders together could sell more than the 6 shares held. All are accepted, so what
  // fills first has to reduce the others.
  await expect.poll(account.read).toEqual({ position: 6, orders: [...exits, 'LMT  4'] });
  // 121 reaches the limit of 120, but not the take-profit at 900. Four shares are sold, and the
  // exits shrink from 6 to the 2 that are left.
  gateway.setPrice('AAPL', 121);
  await expect.poll(account.read).toEqual({ position: 2, orders: ['LMT  2', 'STP LMT 5 2'] });
  expect(await account.order({ ...sale, quantity: 2 })).toMatchObject({ success: true });
  await expect.poll(account.read).toEqual({ position: 0, orders: [] });
});

test('a strategy’s take-profit that fills ends the stop-loss beside it, not the user’s exits', async () => {
  const gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 }, now: clock.now });
  onTestFinished(() => gateway.stop());
  const account = await openAccount('ib', { IB_PORT: String(gateway.port) });
  await account.buy(6);
  const orderRef = 'strategy:s1:AAPL:2026-03-02T17:00:00.000Z';
  const entry = { side: 'buy', quantity: 4, referencePrice: 100, takeProfitPrice: 120, orderRef };
  expect(await account.order(entry)).toMatchObject({ success: true });
  await expect.poll(async () => (await account.read()).position).toBe(10);
  // Only a bracket's stop-loss ends with the take-profit at the broker.
  const stop = { orderType: 'stop', stopPrice: 95 };
  // Uses the reference of the strategy's entry, which is what ties this stop-loss to its 4 shares
  // rather than to the user's 6.
  expect(await account.close(orderRef, 4, stop)).toMatchObject({ outcome: 'sent' });
  // The price may only rise once the stop-loss is in place, or there would be nothing to end.
  await expect.poll(async () => (await account.read()).orders).toContain('STP LMT 95 4');
  gateway.setPrice('AAPL', 121);
  // Of 10 shares the strategy's 4 are sold. Its stop-loss at 95 is gone, for it would now sell
  // shares of the user, whose own exits still cover all 6.
  await expect.poll(account.read).toEqual({ position: 6, orders: ['LMT  6', 'STP LMT 5 6'] });
});

test('Alpaca: a part is sold beside smaller exits, and two exits sell once', async () => {
  const alpaca = await startAlpacaStandIn({ alwaysOpen: true });
  onTestFinished(() => alpaca.stop());
  const account = await openAccount('alpaca', alpaca.environment);
  await account.buy(6);
  // Selling 4 of 6 cancels neither exit: both are reduced to the 2 shares that remain.
  expect(await account.close('part', 4)).toMatchObject({ outcome: 'sent', cancelledOrders: [] });
  await expect.poll(account.read).toEqual({ position: 2, orders: ['LMT  2', 'STP LMT 5 2'] });
  const replies = await account.closeTwice();
  expect(replies).toMatchObject([
    { outcome: 'sent', cancelledOrders: [{}, {}] },
    { outcome: 'refused', code: 'NO_POSITION_LEFT' },
  ]);
  await expect.poll(account.read).toEqual({ position: 0, orders: [] });
});

test('a part that is sold while its entry fills ends that, and the rest keeps a stop-loss', async () => {
  const gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 } });
  onTestFinished(() => gateway.stop());
  const alpaca = await startAlpacaStandIn({ alwaysOpen: true });
  onTestFinished(() => alpaca.stop());
  for (const { broker, setLiquidity, look, env } of [
    {
      broker: 'ib',
      ...gateway,
      look: () => gateway.setPrice('AAPL', 100),
      env: { IB_PORT: String(gateway.port) },
    },
    { broker: 'alpaca', ...alpaca, env: alpaca.environment },
  ] as const) {
    const account = await openAccount(broker, env);
    setLiquidity(0);
    // Not awaited yet: it only returns once 4 of the 10 have filled, which the steps below bring
    // about.
    const bought = account.buy(10, 4);
    await expect.poll(async () => (await account.read()).orders.length).toBeGreaterThan(0);
    // Alpaca only accepts it at first.
    look();
    // Lets 4 shares trade for a single look and then none, so that the entry stays open with 6 to
    // go.
    setLiquidity(4);
    look();
    setLiquidity(0);
    await bought;
    const sold = account.order({ ...sale, quantity: 1 });
    // While the sale waits, it is the only order: the rest of the entry is cancelled, as are the
    // exits.
    await expect.poll(async () => (await account.read()).orders).toEqual(['MKT  1']);
    setLiquidity(1000);
    expect(await sold).toMatchObject({ success: true });
    // Of the 4 shares bought, 3 remain, and the new stop-loss covers just these.
    await expect.poll(account.read).toEqual({ position: 3, orders: ['STP LMT 5 3'] });
  }
});

test('Alpaca: a part is sold after the take-profit has sold some', async () => {
  const alpaca = await startAlpacaStandIn({ alwaysOpen: true });
  onTestFinished(() => alpaca.stop());
  const account = await openAccount('alpaca', alpaca.environment);
  alpaca.setLiquidity(0);
  // Orders 4 and waits for a position of 2. The take-profit at 10 is far below the price of 100,
  // so it sells as soon as it can.
  const bought = account.buy(4, 2, 10);
  await expect.poll(async () => (await account.read()).orders.length).toBeGreaterThan(0);
  alpaca.look();
  alpaca.setLiquidity(2);
  // Of the second half, the take-profit sells as much.
  alpaca.look();
  alpaca.look();
  alpaca.setLiquidity(0);
  await bought;
  await expect.poll(account.read).toEqual({ position: 2, orders: ['LMT  2', 'STP LMT 5 2'] });
  // Stays pending while nothing trades, so that the open orders can be looked at before it fills.
  const sold = account.order({ ...sale, quantity: 1 });
  // The rest of the take-profit would fill, too.
  await expect.poll(async () => (await account.read()).orders).toEqual(['MKT  1']);
  alpaca.setLiquidity(1000);
  expect(await sold).toMatchObject({ success: true });
  // One of the last 2 shares is sold. Had the take-profit stayed open, the position would have
  // ended lower than this.
  await expect.poll(account.read).toEqual({ position: 1, orders: ['STP LMT 5 1'] });
});

test('Alpaca: a stop-loss gives way to a purchase at market, and comes back', async () => {
  const alpaca = await startAlpacaStandIn({ alwaysOpen: true });
  onTestFinished(() => alpaca.stop());
  const account = await openAccount('alpaca', alpaca.environment);
  expect(await account.order({ side: 'buy', quantity: 4 })).toMatchObject({ success: true });
  await expect.poll(account.read).toEqual({ position: 4, orders: [] });
  // Placed by hand after the purchase, so this stop-loss belongs to no entry.
  const stop = { orderType: 'stop', stopPrice: 5, limitPrice: 4.9, quantity: 4 };
  expect(await account.order({ ...sale, ...stop })).toMatchObject({ success: true });
  expect(await account.order({ side: 'buy', quantity: 3 })).toMatchObject({ success: true });
  // The stop-loss returns as it was, for 4 shares. The 3 that were just bought aren't added to it.
  await expect.poll(account.read).toEqual({ position: 7, orders: ['STP LMT 5 4'] });
});

test('Interactive Brokers: a refused stop-loss is missing even after a restart', async () => {
  const gateway = await startIbGatewayStandIn({ prices: { AAPL: 100 } });
  onTestFinished(() => gateway.stop());
  const account = await openAccount('ib', { IB_PORT: String(gateway.port) });
  await account.buy(100);
  // The broker accepts the stop-loss at first and refuses it only now, after the purchase has
  // filled, so no reply to a request can report it.
  gateway.refuseNow('entry-100-SL', { code: 201, text: 'Order rejected - reason: too far' });
  const reason = expect.stringContaining('too far') as string;
  const missing = [{ role: 'stop-loss', quantity: 100, reason }];
  await expect.poll(() => account.readRefused()).toMatchObject(missing);
  await account.restart();
  // The same entry has to be there again, so it can't depend on the memory of the process that
  // heard the refusal.
  await expect.poll(() => account.readRefused()).toMatchObject(missing);
});
