import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { serveRoutes } from '../../tests/helpers/area-routes';
import { createIbConnectionState } from '../ib-connection/state';
import type { BrokerHealth, BrokerId, BrokerSubmitResult } from '../shared/broker-records';
import { AppError, InvalidInputError } from '../shared/errors';
import type { MarketPriceEvent } from '../shared/live-bars';
import { readBrokerMeta } from './broker-meta';
import { getBrokerConfig } from './config';
import { AlpacaBrokerProvider } from './providers/alpaca/provider';
import type { Protection } from './protection';
import type { SimulationBrokerProvider } from './providers/simulation/provider';
import { BrokerRouter } from './router';
import { registerBrokerRoutes } from './routes';

const start = Date.parse('2026-12-16T18:30:00Z');
let now = start;
let env: NodeJS.ProcessEnv;
let settingsProblem = '';
let accountKey: string | null;
/** The calls that the fake brokers received, and what they return or reject with. */
let asked: unknown[][];
let outcome: unknown;

function scriptBroker(id: BrokerId): SimulationBrokerProvider {
  const answer =
    (operation: string) =>
    async (...parts: unknown[]) => {
      asked.push([id, operation, ...parts]);
      if (outcome instanceof Error) throw outcome;
      return outcome as never;
    };
  return {
    id,
    label: id as never,
    health: (config) => {
      const health = { id, configured: true, available: true, ...readBrokerMeta(id, config) };
      return health as Partial<BrokerHealth> as never;
    },
    openAccount: async () => ({
      broker: id,
      accountKey,
      read: async () => {
        const reply = await answer('read')();
        return { account: reply, trades: reply };
      },
      submitOrder: ({ symbol }) => answer('submit')(symbol),
      cancelOrder: (orderId) => answer('cancel')(orderId),
      modifyOrder: (orderId, change) => answer('modify')(orderId, change),
    }),
    onMarketPrice: ({ price }) => answer('price')(price),
    reset: (config, reason) => answer('reset')(reason, config.simulation.startingCash),
  } as Partial<SimulationBrokerProvider> as SimulationBrokerProvider;
}

/** These replies are too short to be followed. */
const protection = {
  watch: (read) => read(),
  noteSubmission: () => undefined,
  keepStops: () => undefined,
  forget: () => () => undefined,
  findLeftovers: () => [],
  listPastEntries: () => [],
  noteEntry: () => () => undefined,
} as Partial<Protection> as Protection;
const router = new BrokerRouter({
  protection,
  providers: {
    ib: scriptBroker('ib'),
    alpaca: new AlpacaBrokerProvider(),
    simulation: scriptBroker('simulation'),
  },
  getConfig: () => getBrokerConfig(env),
  assertSettings() {
    if (settingsProblem) throw new AppError(settingsProblem);
  },
  now: () => now,
});
const schedule = vi.fn();
const ib = createIbConnectionState();
const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined);
vi.spyOn(console, 'info').mockImplementation(() => undefined);

const push = { schedule, handleIbEvent: vi.fn() };
let arrived = 0;
const { call, stop } = await serveRoutes('/api/', (application) => {
  application.use((_request, _reply, next) => {
    arrived += 1;
    next();
  });
  registerBrokerRoutes(application, {
    router,
    push,
    ib,
    readSignals: () => [],
    countStrategyShares: () => 0,
    logExecution: async () => undefined,
    now: () => now,
  });
});
afterAll(stop);
beforeEach(() => {
  [env, asked, outcome] = [{ IB_PORT: '4001' }, [], { success: true, positions: [] }];
  [settingsProblem, accountKey, now] = ['', null, start];
  schedule.mockClear();
  errors.mockClear();
  ib.clearError();
});

test('uses the broker named in the request, or else the currently active one', async () => {
  await call('positions');
  await call('positions?broker=%20Simulation%20');
  env['BROKER_PROFILE'] = 'simulation';
  expect(await call('orders')).toEqual({ status: 200, body: { success: true, positions: [] } });
  await call('orders/daily-trades?broker=ib');
  expect(asked).toEqual([
    ['ib', 'read'],
    ['simulation', 'read'],
    ['simulation', 'read'],
    ['ib', 'read'],
  ]);
});

test('all who ask again while an account is read share the next reading', async () => {
  arrived = 0;
  let finish = (_: object) => {};
  const reply = { success: true, positions: [] };
  outcome = new Promise<object>((resolve) => (finish = resolve));
  const replies = ['positions', 'orders', 'positions', 'positions', 'positions'].map((path) =>
    call(path),
  );
  await vi.waitFor(() => expect(arrived).toBe(replies.length));
  finish(reply);
  for (const { body } of await Promise.all(replies)) expect(body).toMatchObject(reply);
  expect(asked).toHaveLength(2);
});

test('while the settings cannot be read, no order is sent, changed or cancelled', async () => {
  settingsProblem = "Your settings can't be read";
  const order = { symbol: 'AAPL', quantity: 1, limitPrice: 5, price: 5, broker: 'simulation' };
  for (const path of ['manual-orders', 'orders/12/modify', 'orders/12/cancel']) {
    expect((await call(path, order)).body).toMatchObject({ error: settingsProblem });
  }
  expect(asked).toEqual([]);
});

test('while another account is active, no order is sent, changed or cancelled', async () => {
  const order = { symbol: 'AAPL', quantity: 1, limitPrice: 5, price: 5 };
  const live = { broker: 'ib', tradingMode: 'live' };
  accountKey = 'U1';
  for (const account of [{ ...live, tradingMode: 'paper' }, { ...live, accountKey: 'U2' }, null]) {
    for (const path of ['manual-orders', 'orders/12/modify', 'orders/12/cancel']) {
      const { body } = await call(path, { ...order, account });
      expect(body['error']).toBe('Another account is active now. Nothing was sent.');
    }
  }
  expect(asked).toEqual([]);
  await call('orders/12/cancel', { account: live });
  await call('orders/13/cancel', { account: { ...live, accountKey } });
  accountKey = null;
  await call('orders/14/cancel', { account: { ...live, accountKey: 'U1' } });
  expect(asked.flatMap(([, , orderId]) => orderId ?? [])).toEqual(['12', '13', '14']);
});

test('with an unknown BROKER_PROFILE, reads fall back to IB and orders need an explicit broker', async () => {
  env['BROKER_PROFILE'] = ' Sim ';
  const order = { symbol: 'AAPL', quantity: 1, limitPrice: 5, price: 5 };
  for (const path of ['manual-orders', 'orders/12/modify', 'orders/12/cancel']) {
    expect((await call(path, { ...order, broker: ' ' })).body).toMatchObject({
      success: false,
      error: 'BROKER_PROFILE must be ib, alpaca or simulation.',
    });
  }
  await call('positions');
  await call('orders/12/cancel', { broker: 'ib' });
  expect(asked).toEqual([
    ['ib', 'read'],
    ['ib', 'cancel', '12'],
  ]);
});

test.each([
  ['manual-orders', { orderType: 'market', capturedPrice: 1e308 }],
  ['manual-orders', { limitPrice: 5, quantity: 1e308 }],
  ['manual-orders', { limitPrice: 5, takeProfitPercent: 1e308 }],
  ['manual-orders', { limitPrice: 5, stopLossPercent: 1, stopLossQuantity: 1e308 }],
  ['orders/12/modify', { price: 5, quantity: '1e308' }],
])('%s with %j would overflow the account and is rejected with 400', async (path, terms) => {
  expect((await call(path, { symbol: 'AAPL', quantity: 1, ...terms })).status).toBe(400);
  expect(asked).toEqual([]);
});

const lists = { openOrders: [], completedOrders: [], openCount: 0, completedCount: 0 };
test.each([
  ['positions?broker=Robin', 'Unknown broker provider: robin', { positions: [] }],
  ['positions?broker=constructor', 'Unknown broker provider: constructor', { positions: [] }],
  [
    'orders?broker=alpaca',
    'The chosen broker is not set up yet. Connect it, or choose another one, in Settings.',
    { orders: [] },
  ],
  ['orders/daily-trades', 'IB is asleep', lists],
])('a failed %s returns the error "%s" and empty lists', async (path, error, nothing) => {
  outcome = new Error('IB is asleep');
  const failure = { status: 200, body: { success: false, error, ...nothing } };
  expect(await call(path)).toMatchObject(failure);
});

test('a part of an account that can’t be read has empty lists', async () => {
  outcome = { success: false, error: 'Half asleep' };
  expect((await call('positions')).body).toEqual({ ...(outcome as object), positions: [] });
});

test('failed IB reads update the IB connection status', async () => {
  const read = async (path: string, message: string) => {
    outcome = new Error(message);
    await call(path);
    return ib.getStatus().error;
  };
  expect(await read('positions', 'No positions yet.')).toBeNull();
  expect(await read('positions?broker=simulation', 'Not connected')).toBeNull();
  expect(await read('positions?broker=IB', 'Not connected')).toBe('Not connected');
  expect(await read('orders/daily-trades', 'No trades yet.')).toBe('No trades yet.');
});

test('cancels and modifies orders by id, and schedules a broker refresh', async () => {
  outcome = new AppError('Too late');
  const refused = { status: 200, body: { success: false, error: 'Too late' } };
  expect(await call('orders/%2012%20/cancel', { broker: 'simulation' })).toEqual(refused);
  expect(await call('orders/12/modify?broker=simulation', { price: 0 })).toEqual(refused);
  expect(asked.filter(([, operation]) => operation !== 'read')).toEqual([
    ['simulation', 'cancel', '12'],
    ['simulation', 'modify', '12', { price: 0, quantity: undefined }],
  ]);
  outcome = new AppError('');
  expect(await call('orders/12/modify', { price: 5, quantity: '7' })).toEqual({
    status: 200,
    body: { success: false, error: "The broker can't be read.", outcome: 'notSent' },
  });
  expect(schedule).toHaveBeenCalledTimes(3);

  for (const [path, error] of [
    ['orders/%20/cancel', 'Invalid order ID'],
    ['orders/12/modify', 'Price is required for order modification'],
  ] as const) {
    expect(await call(path, {})).toEqual({ status: 400, body: { success: false, error } });
  }
  expect(schedule).toHaveBeenCalledTimes(3);
});

const receivePrice = (price: number, { minutesAgo = 0, dataDelay = 0 } = {}) => {
  const timestamp = new Date(now - minutesAgo * 60_000).toISOString();
  router.onMarketPrice({ symbol: 'NVDA', price, timestamp, dataDelay } as MarketPriceEvent);
};

test('an entry whose stop-loss the market has passed is refused before it is sent', async () => {
  receivePrice(131.99);
  asked = [];
  const order = { symbol: 'NVDA', quantity: 10, orderType: 'market', referencePrice: 141.84 };
  const { body } = await call('manual-orders', {
    ...order,
    stopLoss: { triggerPrice: 135.64 },
    broker: 'simulation',
  });
  const values = { symbol: 'NVDA', price: 131.99, stop: 135.64 };
  expect(body).toMatchObject({ code: 'STOP_LOSS_PASSED', outcome: 'refused', values });
  expect(asked).toEqual([]);
});

test.each([
  ['the stream’s', { ageMinutes: 0, referencePrice: 140, takeProfitPrice: 153 }],
  ['the sender’s', { ageMinutes: 2, referencePrice: 140, takeProfitPrice: 142.8 }],
  [
    'the sender’s, if one of before a sleep comes first',
    { ageMinutes: 0, minutesAgo: 30, referencePrice: 140, takeProfitPrice: 142.8 },
  ],
  [
    'a delayed stream’s',
    { ageMinutes: 0, minutesAgo: 15, dataDelay: 900, referencePrice: 140, takeProfitPrice: 153 },
  ],
  ['the stream’s last', { ageMinutes: 20, referencePrice: null, takeProfitPrice: 153 }],
  ['that of the match', { ageMinutes: 900, referencePrice: null, takeProfitPrice: 102 }],
])(
  'the exits of a market order count from the newest price: %s',
  async (_, { ageMinutes, referencePrice, takeProfitPrice, ...event }) => {
    receivePrice(150, event);
    now += ageMinutes * 60_000;
    const order = { symbol: 'NVDA', quantity: 10, orderType: 'market', capturedPrice: 100 };
    const body = { ...order, referencePrice, takeProfitPercent: 2 };
    const reply = await call('manual-orders', body);
    expect(reply.body).toMatchObject({ summary: { takeProfitPrice } });
  },
);

test('validates an order, submits it, and returns the prices reported by the broker', async () => {
  outcome = {
    ...readBrokerMeta('simulation', getBrokerConfig({})),
    success: true,
    entryLimitPrice: 99.5,
    quoteBid: 99,
  } satisfies Partial<BrokerSubmitResult>;
  const order = { symbol: 'aapl', quantity: 3, limitPrice: 100, stopLossPercent: 2, orderRef: 'r' };
  const reply = await call('manual-orders', { ...order, broker: 'simulation' });
  expect(reply).toEqual({
    status: 200,
    body: {
      success: true,
      message: 'Order routed to Simulation Demo',
      orderRef: 'r',
      broker: 'simulation',
      brokerLabel: 'Simulation Demo',
      tradingMode: 'simulation',
      paper: true,
      summary: {
        symbol: 'AAPL',
        side: 'buy',
        orderType: 'limit',
        quantity: 3,
        limitPrice: 99.5,
        capturedPrice: null,
        lockCapturedPrice: false,
        quoteBid: 99,
        quoteAsk: null,
        takeProfitPrice: null,
        takeProfitEnabled: false,
        stopLossTriggerPrice: 98,
        stopLossLimitPrice: 97.95,
        stopLossQuantity: 3,
        stopLossEnabled: true,
        tif: 'DAY',
        outsideRth: false,
      },
      brokerResponse: outcome,
    },
  });
  expect(asked.filter(([, action]) => action === 'submit')).toEqual([
    ['simulation', 'submit', 'AAPL'],
  ]);
  expect(schedule).toHaveBeenCalledOnce();
});

test('a failed submission returns 502 and schedules a broker refresh', async () => {
  expect(await call('manual-orders', {})).toEqual({
    status: 400,
    body: { success: false, error: 'Symbol is required.' },
  });
  expect([asked.length, schedule.mock.calls.length]).toEqual([0, 0]);

  const order = { symbol: 'AAPL', quantity: 3, limitPrice: 100 };
  outcome = new AppError('Store is damaged', { httpStatus: 400, details: 'line 1' });
  expect(await call('manual-orders', order)).toEqual({
    status: 502,
    body: { success: false, error: 'Store is damaged', details: 'line 1', outcome: 'refused' },
  });
  outcome = new AppError('No answer', { outcome: 'unknown' });
  expect(await call('manual-orders', order)).toMatchObject({
    status: 502,
    body: {
      error: expect.stringContaining('may have reached the broker') as string,
      outcome: 'unknown',
    },
  });
  outcome = new InvalidInputError('No buying power');
  expect(await call('manual-orders', order)).toMatchObject({ status: 502 });
  expect(errors).toHaveBeenLastCalledWith(
    '[ManualOrder]',
    'Failed to route order:',
    'No buying power',
  );
  expect(schedule).toHaveBeenCalledTimes(3);
});

test('the broker status lists every broker and names the active one', async () => {
  env['BROKER_PROFILE'] = 'alpaca';
  const reply = await call('broker-status');
  expect(reply).toMatchObject({
    status: 200,
    body: {
      success: true,
      activeBroker: 'alpaca',
      tradingMode: 'paper',
      paper: true,
      providers: [
        { id: 'ib', tradingMode: 'live' },
        { id: 'alpaca', available: false, status: 'missing_credentials', active: true },
        { id: 'simulation' },
      ],
      timestamp: '2026-12-16T18:30:00.000Z',
    },
  });
  expect(await call('brokers')).toEqual(reply);
});

test('the simulation receives every price and can be reset, whichever broker is active', async () => {
  const price = (amount: number) =>
    router.onMarketPrice({ symbol: 'QQQ', price: amount } as MarketPriceEvent);
  price(5);
  await router.useSimulation((account, config) => account.reset(config, 'test'));
  expect(asked).toEqual([
    ['simulation', 'price', 5],
    ['simulation', 'reset', 'test', 100_000],
  ]);

  // A repeated error is logged once, since thousands of prices arrive each second.
  outcome = new Error('store is damaged');
  for (const amount of [6, 7, 8]) price(amount);
  await vi.waitFor(() => expect(errors).toHaveBeenCalled());
  expect(errors.mock.calls).toEqual([
    ['[SimulationBroker]', 'Market price hook failed:', 'store is damaged'],
  ]);
  expect(() =>
    new BrokerRouter({ providers: {}, protection }).onMarketPrice({
      symbol: 'QQQ',
    } as MarketPriceEvent),
  ).not.toThrow();
});
