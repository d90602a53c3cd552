/*
 * Tests how the router picks, chains and merges providers, using three fakes instead of real
 * services. A scenario sets what each fake answers and whether it is available, and `createRouter`
 * turns it into a router. The fakes and the router's success and failure hooks write to one shared
 * `events` list, so a test can check the answer as well as who was asked, in what order, and what
 * was reported. The list is replaced before each test, and the stubbed broker profile is undone
 * after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PYTHON_MISSING } from '../shared/api';
import { AppError } from '../shared/errors';
import type { HistoricalBarsCache, ProviderBarsPayload } from '../shared/historical-bars';
import type { MarketDataProviderId, ProviderRuntimeStatus } from '../shared/market-data-providers';
import { MarketDataRouter } from './router';
import type { MarketDataProvider } from './types';

const labels = { ib: 'Interactive Brokers', yf: 'YF', alpaca: 'Alpaca', simulation: 'Simulation' };

/** Bars at 10:00 ET on the given days of January 2024. */
function barsOf(days: number[], price = 1) {
  // Days must have one digit, as the zero before them is fixed. 15:00 UTC is 10:00 in New York
  // because January has standard time. The price shows which provider a merged bar came from.
  return days.map((day) => {
    const date = `2024-01-0${day}T15:00:00.000Z`;
    return { date, open: price, high: price, low: price, close: price, volume: 0 };
  });
}

/**
 * `more` is spread last and wins over the defaults. Count and coverage follow `days`, so a payload
 * given its bars through `more.data` keeps the count of `days`.
 */
function payload(
  days: number[],
  more: Omit<Partial<ProviderBarsPayload>, 'cache'> & { cache?: HistoricalBarsCache } = {},
): ProviderBarsPayload {
  const data = barsOf(days);
  return {
    success: true,
    request: { barSize: '1 min' },
    data,
    count: data.length,
    cache: {},
    coverage: { firstBar: null, lastBar: null, daysRequested: 3, daysReturned: days.length },
    warnings: [],
    timestamp: '2024-01-05T00:00:00.000Z',
    ...more,
  };
}

/**
 * A failed reply that is returned, unlike an `Error` in a scenario, which the fake throws.
 */
function refusal(error: string, more: Partial<ProviderBarsPayload> = {}): ProviderBarsPayload {
  return payload([], { success: false, error, ...more });
}

/** Calls of the providers and of the connection hooks, in order. */
let events: string[] = [];
beforeEach(() => {
  events = [];
});
afterEach(() => {
  vi.unstubAllEnvs();
});

/**
 * A payload is returned and an `Error` is thrown; a provider without an answer refuses with "out
 * of order". `missing` makes the health check fail, while `runtime` overrides a connection state
 * that is otherwise fine.
 */
interface Scenario {
  ib?: ProviderBarsPayload | Error;
  yf?: ProviderBarsPayload | Error;
  alpaca?: ProviderBarsPayload | Error;
  runtime?: Partial<Record<MarketDataProviderId, Partial<ProviderRuntimeStatus>>>;
  missing?: Partial<Record<MarketDataProviderId, string[]>>;
  broker?: string;
}

function createRouter({ runtime = {}, missing = {}, broker = 'ib', ...answers }: Scenario = {}) {
  // Set for the rest of the test. With `ib` all three providers are in the historical chain; with
  // `alpaca` the requests below start at `yf`.
  vi.stubEnv('BROKER_PROFILE', broker);
  // The order matches the expected fallback chain.
  const providers = (['ib', 'yf', 'alpaca'] as const).map((id): MarketDataProvider => {
    const identity = {
      label: labels[id],
      capabilities:
        id === 'alpaca' ? ['historical' as const] : (['realtime', 'historical'] as const),
      dataMode: 'historical' as const,
      dataDelay: 0,
    };
    return {
      ...identity,
      id,
      capabilities: [...identity.capabilities],
      // Depends only on `missing`; a lost connection is simulated through the runtime status
      // instead.
      health: () => ({
        ...identity,
        capabilities: [...identity.capabilities],
        provider: id,
        available: !missing[id],
        missingCredentials: missing[id] ?? [],
        missingFiles: [],
      }),
      // Logs the symbol as the router passes it on, which shows that `aapl` arrives in capitals.
      // The entry is made before the answer, so failing calls are logged too.
      async getHistoricalBars({ symbol }) {
        events.push(`${id} ${symbol}`);
        const answer = answers[id] ?? refusal('out of order');
        if (answer instanceof Error) throw answer;
        return answer;
      },
    };
  });
  return new MarketDataRouter({
    providers,
    getProviderRuntimeStatus: (id) => ({
      available: true,
      blocked: false,
      status: 'ok',
      error: null,
      errorAt: null,
      ...runtime[id],
    }),
    onProviderFailure: ({ id }, message) => events.push(`${id} failed: ${message}`),
    onProviderSuccess: ({ id }) => events.push(`${id} works`),
  });
}

const chain = ['ib', 'yf', 'alpaca'];

test('returns the first complete reply, after unavailable providers and partial replies', async () => {
  const ping = 'IB service ping did not report an active connection.';
  // Down by its runtime status alone, so `ib` is skipped without a call and its error doesn't show
  // up in the warnings of the successful reply.
  const down = createRouter({
    runtime: { ib: { available: false, error: ping } },
    yf: payload([2, 3], { warnings: ['slow'], dataMode: 'delayed', dataDelay: 900 }),
  });
  expect(await down.getHistoricalBars({ symbol: 'aapl' })).toMatchObject({
    success: true,
    data: barsOf([2, 3]),
    provider: 'yf',
    providerLabel: 'YF',
    dataMode: 'delayed',
    dataDelay: 900,
    fallbackChain: chain,
    warnings: ['slow'],
  });
  expect(events).toEqual(['yf AAPL', 'yf works']);

  // The reply of `ib` lacks January 3, so the search goes on. The one from `alpaca` names no
  // missing days and is returned alone: the bar of January 2 isn't merged in.
  const partial = createRouter({
    ib: payload([2], { cache: { missingDates: ['2024-01-03'] } }),
    alpaca: payload([3]),
  });
  expect(await partial.getHistoricalBars({ symbol: 'AAPL' })).toMatchObject({
    provider: 'alpaca',
    data: barsOf([3]),
    warnings: [],
  });
  // Both routers write to the same list, so the first two entries belong to the router above.
  expect(events.slice(2)).toEqual([
    'ib AAPL',
    'yf AAPL',
    'yf failed: out of order',
    'alpaca AAPL',
    'alpaca works',
  ]);
});

// Both have January 4: the bar priced 7 from `alpaca` replaces the one priced 1 from `ib`. January
// 3 is filled by the second reply, so of the two days `ib` lacked only January 5 stays missing.
// `yf` refuses in between and is left out of the provider name, and the warning both replies share
// appears once.
test('merges partial replies, and the later provider wins where both have a bar', async () => {
  const router = createRouter({
    ib: payload([2, 4], {
      cache: { missingDates: ['2024-01-03', '2024-01-05'], cachedDates: ['2024-01-02'] },
      warnings: ['ib lacks days', 'slow'],
    }),
    alpaca: payload([3, 4], {
      data: barsOf([3, 4], 7),
      cache: { unresolvedDates: ['2024-01-05'], fetchedDates: ['2024-01-03'] },
      warnings: ['slow'],
    }),
  });
  expect(await router.getHistoricalBars({ symbol: 'AAPL' })).toMatchObject({
    success: true,
    data: [...barsOf([2]), ...barsOf([3, 4], 7)],
    count: 3,
    provider: 'ib+alpaca',
    providerLabel: 'Interactive Brokers + Alpaca',
    fallbackChain: chain,
    cache: { hits: 1, fetched: 1, misses: 1, errors: 1, missingDates: ['2024-01-05'] },
    coverage: {
      firstBar: '2024-01-02T15:00:00.000Z',
      lastBar: '2024-01-04T15:00:00.000Z',
      daysRequested: 3,
      daysReturned: 3,
    },
    warnings: ['ib lacks days', 'slow'],
  });
  expect(events.at(-1)).toBe('alpaca works');
});

// Differs from the merge above: for a day marked as lost, the next provider fills just that day.
// `alpaca` offers days 2 to 4 at price 7, but only day 3 is taken, and `yf` keeps its own bars at
// price 1.
test('fetches only the lost day of a provider from the next one', async () => {
  const lost = { lostDates: ['2024-01-03'], unresolvedDates: ['2024-01-03'], errors: 1 };
  const cache = { ...lost, fetchedDates: ['2024-01-02', '2024-01-04'] };
  const yf = payload([2, 4], { cache, warnings: ['YF has no prices for 2024-01-03.'] });
  const whole = payload([], { data: barsOf([2, 3, 4], 7) });
  // Builds a new router for each answer of `alpaca`; the reply of `yf` is the same in both cases.
  const ask = (alpaca: Scenario['alpaca']) =>
    createRouter({ broker: 'alpaca', yf, alpaca }).getHistoricalBars({ symbol: 'MU' });
  // The gap is filled, so the warning about it goes.
  expect(await ask(whole)).toMatchObject({
    data: [...barsOf([2]), ...barsOf([3], 7), ...barsOf([4])],
    provider: 'yf+alpaca',
    warnings: [],
  });
  // `alpaca` lacks the lost day too, so it contributes nothing: the reply is credited to `yf`
  // alone and keeps its warning and lost date.
  expect(await ask(payload([2, 4]))).toMatchObject({
    data: barsOf([2, 4]),
    provider: 'yf',
    warnings: yf.warnings,
    cache: { missingDates: lost.lostDates, lostDates: lost.lostDates },
  });
});

test('returns an error for an unsupported symbol without reporting a provider failure', async () => {
  const error = "7203.T trades outside New York's hours.";
  const yf = refusal(error, { code: 'UNSUPPORTED_SYMBOL' });
  const router = createRouter({ broker: 'alpaca', yf, alpaca: payload([]) });
  // Once through the chain and once with the provider named. `alpaca` could answer the first
  // request, but the events show that it isn't asked.
  for (const request of [{}, { provider: 'yf' }]) {
    const answer = await router.getHistoricalBars({ symbol: '7203.T', ...request });
    expect(answer).toMatchObject({ success: false, error, code: 'UNSUPPORTED_SYMBOL', data: [] });
  }
  expect(events).toEqual(['yf 7203.T', 'yf 7203.T']);
});

// The code of the error decides this: other thrown errors let the chain go on. The single event
// shows that the failure hook isn't called either.
test('returns the error that Python is missing without asking other providers', async () => {
  const error = 'Nimbrel needs Python 3.9 or newer.';
  const missing = new AppError(error, { code: PYTHON_MISSING });
  const router = createRouter({ broker: 'alpaca', yf: missing });
  const answer = await router.getHistoricalBars({ symbol: 'AAPL' });
  expect(answer).toMatchObject({ success: false, error, code: PYTHON_MISSING });
  expect(events).toEqual(['yf AAPL']);
});

// Each reply has the day the other lacks, so no date is missing from both and the warnings no
// longer apply.
test('merged replies without missing days have no warnings', async () => {
  const router = createRouter({
    ib: payload([2], { cache: { missingDates: ['2024-01-03'] }, warnings: ['a day is missing'] }),
    yf: payload([3], { cache: { missingDates: ['2024-01-02'] }, warnings: ['a day is missing'] }),
  });
  const answer = await router.getHistoricalBars({ symbol: 'AAPL' });
  expect(answer).toMatchObject({ provider: 'ib+yf', warnings: [], cache: { missingDates: [] } });
});

// The days differ and each reply has gaps, so only the bar size keeps them apart. The first
// partial reply is returned with its own size.
test('does not merge bars of different sizes', async () => {
  const missing = { cache: { missingDates: ['2024-01-05'] } };
  const router = createRouter({
    ib: payload([2], { ...missing, request: { barSize: '5 secs' } }),
    yf: payload([3], { ...missing, request: { barSize: '1 min' } }),
  });
  const answer = await router.getHistoricalBars({ symbol: 'AAPL', allowBarSizeFallback: true });
  expect(answer).toMatchObject({
    provider: 'ib',
    data: barsOf([2]),
    request: { barSize: '5 secs' },
  });
});

/**
 * Shared by the cases below; the last one overrides `success`.
 */
const noBars = { success: true, data: [], count: 0, fallbackChain: chain };
// Each row holds a title, the scenario, the expected part of the answer, and the expected hook
// calls in order. An empty reply is reported as working only after the rest of the chain was
// tried, which is why `ib works` follows the failures of the other two.
test.each<[string, Scenario, object, string[]]>([
  [
    'returns the last empty reply if no provider has bars',
    {
      ib: payload([]),
      yf: payload([], { warnings: ['YF returned no bars'] }),
      alpaca: payload([]),
    },
    { ...noBars, provider: 'alpaca', warnings: [] },
    ['alpaca works'],
  ],
  [
    'treats a "no data" error as an empty reply',
    { ib: new Error('No data returned for AAPL') },
    { ...noBars, provider: 'ib', warnings: ['No data returned for AAPL'], dataMode: 'historical' },
    ['yf failed: out of order', 'alpaca failed: out of order', 'ib works'],
  ],
  [
    'treats a failed reply as empty if it says "no data" or has only empty days',
    {
      ib: refusal('', { warnings: ['$AAPL: possibly delisted'] }),
      yf: refusal('nothing there', { cache: { empty: 2, errors: 0, fetched: 0 } }),
    },
    { ...noBars, provider: 'yf' },
    ['alpaca failed: out of order', 'yf works'],
  ],
  [
    'fails if no provider could serve',
    {
      ib: new Error('not connected'),
      missing: { yf: ['bridge', 'script.py'] },
      alpaca: refusal('', { warnings: ['no key'] }),
    },
    {
      ...noBars,
      success: false,
      error: 'No market data provider could satisfy the request.',
      provider: null,
      providerLabel: null,
      warnings: [
        'Interactive Brokers: not connected',
        'YF unavailable: bridge, script.py',
        'Alpaca: no key',
      ],
      request: { symbol: 'AAPL', barSize: '1 min', extendedHours: false, whatToShow: 'TRADES' },
    },
    ['ib failed: not connected', 'alpaca failed: no key'],
  ],
])('%s', async (_case, scenario, answer, expectedEvents) => {
  const router = createRouter(scenario);
  expect(await router.getHistoricalBars({ symbol: 'AAPL' })).toMatchObject(answer);
  // Drops the entries for the requests themselves and keeps those of the hooks.
  expect(events.filter((event) => /works|failed/.test(event))).toEqual(expectedEvents);
});

// A refusal keeps its bare error, `bad key`, and gets the label only in the warnings; a thrown
// error has the label in both. A partial reply is returned as it is, since there is no next
// provider to fill the gaps.
test.each<[string, Scenario, object]>([
  [
    'a failed reply',
    { alpaca: refusal('bad key', { warnings: ['a day is missing'] }) },
    { success: false, error: 'bad key', warnings: ['a day is missing', 'Alpaca: bad key'] },
  ],
  [
    'an error',
    { alpaca: new Error('timed out') },
    { success: false, error: 'Alpaca: timed out', warnings: ['Alpaca: timed out'] },
  ],
  [
    'a partial reply',
    { alpaca: payload([2], { cache: { errors: 1 } }) },
    { success: true, data: barsOf([2]), cache: { errors: 1 } },
  ],
  ['a reply without bars', { alpaca: refusal('No data found') }, { success: true, data: [] }],
  [
    'an unavailable provider',
    { missing: { alpaca: ['key'] } },
    { success: false, error: 'Alpaca is unavailable.', warnings: ['Alpaca is unavailable.'] },
  ],
])('a provider that the request names has no fallback: %s', async (_case, scenario, answer) => {
  // The request below names the provider as free text, `Alpaca market data`, which must resolve to
  // the id `alpaca`.
  const router = createRouter(scenario);
  const identity = { provider: 'alpaca', providerLabel: 'Alpaca', fallbackChain: ['alpaca'] };
  expect(
    await router.getHistoricalBars({ symbol: 'AAPL', provider: 'Alpaca market data' }),
  ).toMatchObject({ ...identity, ...answer });
  expect(events.join()).not.toMatch(/ib|yf/);
});

test('rejects invalid symbols without asking a provider, and reports no failure after an abort', async () => {
  const router = createRouter({ ib: new Error('ended') });
  for (const symbol of ['', '..', '--help', 'CL=F', 'AA\0PL']) {
    const answer = await router.getHistoricalBars({ symbol });
    expect(answer).toMatchObject({ success: false, error: `"${symbol}" is not a symbol.` });
  }
  // The fake ignores the signal and throws its own error, yet the call must reject with the abort,
  // unlike other failures, which end in a reply with `success: false`.
  const aborted = router.getHistoricalBars({ symbol: 'AAPL' }, AbortSignal.abort());
  await expect(aborted).rejects.toThrow('aborted');
  // One entry proves two things: none of the invalid symbols reached a provider, and the aborted
  // call wasn't reported as a failure.
  expect(events).toEqual(['ib AAPL']);
});

test('selects the first available provider for a live subscription', () => {
  const blocked = { ib: { blocked: true, error: 'lost' } };
  // Replaces the provider by its id so that results can be compared as plain data.
  const select = (scenario: Scenario, request = {}) => {
    const { provider, ...rest } = createRouter(scenario).selectRealtimeProvider({
      symbol: 'AAPL',
      ...request,
    });
    return { provider: provider?.id, ...rest };
  };
  // `alpaca` isn't in the chain because its fake lacks the realtime capability.
  expect(select({})).toEqual({ provider: 'ib', chain: ['ib', 'yf'], errors: [] });
  expect(select({ runtime: blocked })).toEqual({
    provider: 'yf',
    chain: ['ib', 'yf'],
    errors: ['Interactive Brokers: lost'],
  });
  expect(select({ runtime: blocked, missing: { yf: ['a', 'b'] } })).toEqual({
    provider: undefined,
    chain: ['ib', 'yf'],
    errors: ['Interactive Brokers: lost', 'YF: missing a, b'],
  });
  // Exclusion works in spite of the capitals.
  expect(select({}, { excludeProviders: ['IB'] }).chain).toEqual(['yf']);
  // Naming a provider that can't stream leaves an empty chain, not a fallback. `toEqual` ignores
  // the undefined provider.
  expect(select({}, { dataProvider: 'alpaca' })).toEqual({ chain: [], errors: [] });
  // For a crypto pair `yf` is chosen although the request names another provider.
  expect(select({}, { symbol: 'BTC-USD', dataProvider: 'alpaca' }).provider).toBe('yf');
});

test('the status report lists the routes and failures of the providers', () => {
  const errorAt = '2024-01-02T15:00:00.000Z';
  const lost = { available: false, status: 'disconnected', error: 'lost', errorAt } as const;
  const report = createRouter({ runtime: { ib: lost } }).providerStatus();
  expect(report).toMatchObject({
    success: true,
    profile: 'auto',
    routes: { realtime: ['ib', 'yf'], historical: chain, delayed: ['yf'], simulation: [] },
  });
  // Nothing is missing, so `ib` counts as configured; the lost connection alone makes it neither
  // operational nor available. It keeps its place in the routes all the same.
  const [ib] = report.providers;
  expect(ib).toMatchObject({
    configured: true,
    operational: false,
    available: false,
    runtimeStatus: 'disconnected',
    runtimeError: 'lost',
    runtimeErrorAt: errorAt,
  });
  const routesOf = ({ providers }: typeof report) => providers.map((p) => p.activeRoutes.join(' '));
  expect(routesOf(report)).toEqual([
    'realtime historical',
    'realtime historical delayed',
    'historical',
  ]);
  // Under this profile `ib` is still listed, but without an active route.
  expect(routesOf(createRouter({ broker: 'alpaca' }).providerStatus())[0]).toBe('');
});
