/*
 * Tests entering positions and cash by hand, from the request to the stored account. Before each
 * test, a new demo account is put behind a `BrokerRouter` and served over local routes. The tests
 * prepare it through `account`, whose clock and disk they can set and inspect, and then send
 * requests with `call`. They compare the replies, the noted events, the open orders and the number
 * of saves. The last group skips the routes and calls the broker directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serveRoutes } from '../../../../tests/helpers/area-routes';
import { openDemoAccount } from '../../../../tests/helpers/simulation-account';
import { createProtection } from '../../protection';
import { BrokerRouter } from '../../router';
import { registerSimulationRoutes } from './routes';

/**
 * Both are replaced before each test, so no positions, orders or saved data carry over.
 */
let account: ReturnType<typeof openDemoAccount>;
let server: Awaited<ReturnType<typeof serveRoutes>>;

beforeEach(async () => {
  // Keeps the errors that the tests provoke out of the output.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  account = openDemoAccount();
  const { broker, config } = account;
  // These routes use the simulation, whichever broker is active.
  const getConfig = () => ({ ...config, activeBroker: 'alpaca' as const });
  const router = new BrokerRouter({
    providers: { simulation: broker },
    protection: createProtection(),
    getConfig,
  });
  server = await serveRoutes('/api/simulation-broker/', (application) =>
    registerSimulationRoutes(application, router),
  );
});
afterEach(() => server.stop());

/**
 * Reads `server` when called. It is still undefined while the file loads, so taking `server.call`
 * directly here would throw.
 */
const call: typeof server.call = (...request) => server.call(...request);

const entry = { symbol: 'AAPL', quantity: 1, averageCost: 10 };
/**
 * One entry more than the limit of 250. The symbols S0 to S250 are distinct, so the count is the
 * only thing wrong.
 */
const many = Array.from({ length: 251 }, (_, index) => ({ ...entry, symbol: `S${index}` }));

test('an import sets positions and cash without counting as profit', async () => {
  // Gives TSLA a last price and a previous close, which its import below leaves out.
  await account.price('TSLA', 210, { previousClose: 205 });
  await account.submit('buy market', { symbol: 'TSLA', quantity: 5 });
  await account.submit('buy market', { symbol: 'KO', quantity: 10, capturedPrice: 60 });
  // Mixes field names, numbers as text and stray spaces. TSLA is already held with 5 shares, which
  // the import replaces with 1, while KO isn't listed and stays.
  const reply = await call('import-portfolio', {
    positions: [
      { symbol: ' aapl ', shares: '10', costBasis: 25, currentPrice: 30, prevClose: 29 },
      { symbol: 'MSFT', position: -20, avgCost: 400.00004, marketPrice: 390 },
      { symbol: 'TSLA', quantity: 1, price: 200 },
      { symbol: 'F', quantity: 100, price: 12 },
    ],
    cashBalance: '20000.129',
    source: `  ${'x'.repeat(100)} `,
  });
  // AAPL gains (30 − 25) × 10 = 50 in all and (30 − 29) × 10 = 10 today. MSFT is short, so (390 −
  // 400) × −20 = 200. It has no previous close, so its day starts at 390 with a result of 0. F has
  // no price: it is valued at its cost of 12, and its daily figures are null.
  const held = [
    { symbol: 'TSLA', position: 1, averageCost: 200, dailyPnL: 5, realizedPnL: 0 },
    { symbol: 'KO', position: 10 },
    { symbol: 'AAPL', position: 10, averageCost: 25, unrealizedPnL: 50, dailyPnL: 10 },
    { symbol: 'MSFT', position: -20, averageCost: 400, unrealizedPnL: 200, dailyPnL: 0 },
    { symbol: 'F', marketValue: 1200, unrealizedPnL: 0, dailyPnL: null, dailyPnLPercent: null },
  ];
  // Cash of 20,000.13 plus 210 for TSLA, 600 for KO, 300 for AAPL and 1,200 for F, less 7,800 for
  // the MSFT short, makes 14,510.13.
  expect(reply).toMatchObject({
    status: 200,
    body: {
      success: true,
      message: 'Simulation portfolio updated.',
      broker: 'simulation',
      importedCount: 4,
      count: 5,
      positions: held,
      account: { positions: held, netLiquidation: 14_510.13 },
    },
  });
  expect((await call('state')).body).toMatchObject({
    account: { netLiquidation: 14_510.13 },
    events: [
      { type: 'account_reset', reason: 'created' },
      { type: 'portfolio_import', mode: 'upsert', source: 'x'.repeat(80), positionCount: 4 },
    ],
  });
  // The starting cash moves to the new net liquidation value, so the imported value doesn't show
  // up as a gain.
  expect(JSON.parse(account.disk.account!)).toMatchObject({ startingCash: 14_510.13 });
});

test('a position says when its symbol was last entered or removed by hand', async () => {
  const readEntry = async () => (await account.getPositions()).positions[0]?.enteredAt;
  const buy = () => account.submit('buy market', { quantity: 5, capturedPrice: 10 });
  await buy();
  // A trade alone doesn't set the time.
  expect(await readEntry()).toBeNull();
  account.clock.time = '2026-03-02T16:00:00.000Z';
  await call('import-portfolio', { positions: [entry] });
  expect(await readEntry()).toBe('2026-03-02T16:00:00.000Z');
  account.clock.time = '2026-03-02T17:00:00.000Z';
  await call('remove-positions', { symbols: ['aapl'] });
  account.clock.time = '2026-03-02T18:00:00.000Z';
  // Nothing is held any more.
  await call('remove-positions', { symbols: ['aapl'] });
  await buy();
  // The removal at 18:00 found AAPL missing, so the one at 17:00 still counts as the last. Buying
  // again doesn't clear it.
  expect(await readEntry()).toBe('2026-03-02T17:00:00.000Z');
});

// The last column holds the quantities expected of the filled entry's exits, for each of the two
// roles.
test.each([
  ['an import of 10 shares', 'import-portfolio', { positions: [{ ...entry, quantity: 10 }] }, [10]],
  [
    'an import of a short position',
    'import-portfolio',
    { positions: [{ ...entry, quantity: -5 }] },
    [],
  ],
  ['a removal', 'remove-positions', { symbols: ['AAPL'] }, []],
])('%s leaves no exit that would open a position', async (_, path, body, left) => {
  await account.price('AAPL', 100);
  // Fills at once and leaves a stop-loss and a take-profit for 90 shares.
  await account.submit('buy market', {
    quantity: 90,
    referencePrice: 100,
    stopLossPercent: 5,
    takeProfitPercent: 5,
  });
  // The limit is far below the price of 100, so this entry stays open and its stop-loss covers no
  // held shares yet.
  await account.submit('buy limit', { quantity: 7, limitPrice: 50, stopLossPercent: 5 });
  expect((await call(path, body)).status).toBe(200);
  const { openOrders } = await account.getTrades();
  const quantities = (role: string) =>
    openOrders.filter((order) => order.role === role).map(({ totalQuantity }) => totalQuantity);
  // The second entry waits, with its own stop-loss.
  expect(quantities('take-profit')).toEqual(left);
  // The first exits shrink from 90 to the 10 shares held, or disappear when the position is gone
  // or short. The 7 must survive in every case.
  expect(quantities('stop-loss')).toEqual([...left, 7]);
  expect(quantities('parent')).toEqual([7]);
});

test('removes positions without a trade, and sets the cash balance, even below zero', async () => {
  // An empty balance leaves the cash at 100,000, as the reply to the removal shows.
  await call('import-portfolio', { positions: [entry], cashBalance: '' });
  await account.submit('sell limit', { quantity: 1, limitPrice: 20 });
  // A symbol that isn't held is reported as missing and doesn't fail the request.
  expect(await call('remove-positions', { symbols: ['aapl', 'MSFT'] })).toMatchObject({
    status: 200,
    body: {
      removedSymbols: ['AAPL'],
      missingSymbols: ['MSFT'],
      removedCount: 1,
      count: 0,
      cashBalance: 100_000,
    },
  });
  // This sell order was submitted on its own and isn't the exit of an entry, so the removal leaves
  // it open.
  expect(await account.getStatuses()).toEqual({ 'SIM-1001': 'Submitted' });
  // Buying power stops at zero when the cash is negative.
  expect((await call('set-cash', { cashBalance: -500 })).body).toMatchObject({
    cashBalance: -500,
    buyingPower: 0,
  });
});

test('a reset starts a new account and keeps the trade history', async () => {
  await account.submit('buy market', { quantity: 1, capturedPrice: 10 });
  account.clock.time = '2026-03-02T16:00:00.000Z';
  expect(await call('reset', undefined, 'POST')).toMatchObject({
    status: 200,
    body: { message: 'Simulation account reset.', account: { positions: [], cashBalance: 1e5 } },
  });
  await call('reset', { reason: 'settings_reset' });
  // The array must match in length, so the events from before the second reset are gone.
  expect((await call('state')).body['events']).toMatchObject([{ reason: 'settings_reset' }]);
  // The trade was made two resets ago and is still found. An empty symbol doesn't filter.
  expect((await call('history?month=2026-03&symbol=')).body).toMatchObject({
    filters: { month: '2026-03', symbol: '' },
    trades: [{ symbol: 'AAPL' }],
  });
  // `%00` decodes to a null character. Even a failed history request returns a `trades` list.
  expect(await call('history?symbol=%00')).toMatchObject({
    status: 400,
    body: { error: 'The filters contain a null character.', trades: [] },
  });
});

// Each row breaks one rule and names the exact message. The rows with two candidate fields show
// that a bad first value isn't replaced by a good second one.
test.each([
  ['import-portfolio', {}, 'At least one imported position is required.'],
  [
    'import-portfolio',
    { positions: many },
    'Simulation portfolio import supports up to 250 positions.',
  ],
  [
    'import-portfolio',
    { positions: [entry, { ...entry, symbol: '?' }] },
    'Imported position #2 is missing a valid symbol.',
  ],
  [
    'import-portfolio',
    { positions: [{ ...entry, quantity: 'abc', shares: 5 }] },
    'Imported position AAPL must have a non-zero quantity.',
  ],
  [
    'import-portfolio',
    { positions: [{ ...entry, averageCost: 'abc', price: 5 }] },
    'Imported position AAPL must include a position price.',
  ],
  [
    'import-portfolio',
    { positions: [entry, { ...entry, symbol: ' aapl ' }] },
    'Imported portfolio contains duplicate symbol AAPL.',
  ],
  [
    'import-portfolio',
    { positions: [entry], cashBalance: false },
    'Simulation portfolio import cash balance must be a valid number.',
  ],
  ['remove-positions', { symbols: [] }, 'At least one symbol is required to remove positions.'],
  [
    'remove-positions',
    { symbols: many.map(({ symbol }) => symbol) },
    'Simulation portfolio removal supports up to 250 symbols.',
  ],
  ['remove-positions', { symbols: ['A', '!'] }, 'Removed position #2 is missing a valid symbol.'],
  ['remove-positions', { symbols: ['A', 'a'] }, 'Removal request contains duplicate symbol A.'],
  ['set-cash', { cashBalance: ' ' }, 'Simulation cash update requires a valid cash balance.'],
])('%s rejects an invalid request with 400: %#', async (path, body, error) => {
  expect(await call(path, body)).toEqual({ status: 400, body: { success: false, error } });
  // Validation comes before any change to the account, so nothing may have been saved.
  expect(account.disk.saves).toBe(0);
});

test('returns the error of a failed store', async () => {
  account.disk.fails.load = 'The account is damaged.';
  const error = { success: false, error: 'The account is damaged.' };
  expect(await call('state')).toEqual({ status: 500, body: error });
  expect(await call('history')).toEqual({ status: 500, body: { ...error, trades: [] } });
  // The same load failure gives 500 for the two reads above but 400 for a change.
  expect(await call('set-cash', { cashBalance: 1 })).toEqual({ status: 400, body: error });
  // A reset must work even when the stored account can't be loaded, or there would be no way to
  // start again.
  expect((await call('reset', undefined, 'POST')).status).toBe(200);
});

// These figures are finite, so a plain number check would accept them. The product of 1e200 and
// 1e200 is beyond the largest double.
test.each([
  ['setCashBalance', { cashBalance: 1e308 }],
  ['importPortfolio', { positions: [{ symbol: 'A', quantity: 1, price: 1 }], cashBalance: -1e308 }],
  ['importPortfolio', { positions: [{ symbol: 'A', quantity: 1e200, price: 1e200 }] }],
  ['importPortfolio', { positions: [{ symbol: 'A', quantity: 1, price: 1, lastPrice: 1e308 }] }],
] as const)('%s rejects %j, which would overflow the account', async (operation, body) => {
  const account = openDemoAccount();
  await expect(account.broker[operation](body, account.config)).rejects.toMatchObject({
    httpStatus: 400,
  });
  // The account must still have its initial 100,000.
  expect(await account.getPositions()).toMatchObject({ netLiquidation: 100_000 });
});
