/*
 * Checks what the providers report about themselves and what they hand to the fetcher. Fetchers
 * are fakes that record their calls and return one fixed answer, so no script runs. Settings come
 * from stubbed environment variables, which are reset after each test.
 */
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { AlpacaHistoricalDataProvider } from './alpaca';
import type { HistoricalFetcher } from './historical-fetcher';
import { IbMarketDataProvider } from './ib';
import { YahooMarketDataProvider } from './yahoo';

afterEach(() => vi.unstubAllEnvs());

/**
 * Fails loudly if a test opens a stream by accident.
 */
const createStream = () => {
  throw new Error('Nobody asked for a stream.');
};
/**
 * This test file serves as a script that exists, and the path below as one that doesn't. The
 * reports look at existence, not at content, so any real file will do.
 */
const here = import.meta.filename;
const missing = path.join(import.meta.dirname, 'missing.py');
const answer = {
  success: true,
  request: {},
  data: [],
  count: 0,
  cache: {},
  coverage: { firstBar: null, lastBar: null, daysRequested: 0, daysReturned: 0 },
  warnings: [],
  timestamp: '',
};

it('Interactive Brokers requires a port and its scripts, and fetches charts first', async () => {
  const started: string[] = [];
  // Notes the symbols in the order in which the queue lets their fetches begin.
  const fetchBars: HistoricalFetcher = async ({ symbol = '' }) => {
    started.push(symbol);
    return answer;
  };
  // With one slot, requests have to wait for each other, which makes their order visible.
  const provider = new IbMarketDataProvider({
    fetchBars,
    createStream,
    scripts: [here, missing],
    concurrency: 1,
  });
  // An empty port counts as not set.
  vi.stubEnv('IB_PORT', '');
  expect(provider.health()).toMatchObject({
    available: false,
    missingCredentials: ['IB_PORT'],
    missingFiles: [missing],
  });
  vi.stubEnv('IB_PORT', '4001');
  // The provider as a whole stays unavailable here because one script is still missing, so just
  // the credentials are compared.
  expect(provider.health().missingCredentials).toEqual([]);
  await Promise.all([
    provider.getHistoricalBars({ symbol: 'A' }),
    provider.getHistoricalBars({ symbol: 'B', requestPriority: 'low' }),
    provider.getHistoricalBars({ symbol: 'C', priority: 'urgent' }),
    provider.getHistoricalBars({ symbol: 'D', priority: ' Chart ' }),
  ]);
  // A finds the queue empty and starts at once, before the others are added. Then D goes first
  // with 100, C follows with 0 because 'urgent' is unknown, and B comes last with -100.
  expect(started).toEqual(['A', 'D', 'C', 'B']);
});

it('Yahoo reads its data mode from the settings and requires its stream script', async () => {
  const fetchBars = vi.fn(async () => answer);
  // The capital letter checks that the setting is read regardless of case.
  vi.stubEnv('YAHOO_FINANCE_DATA_MODE', 'Delayed');
  const options = { fetchBars, createStream, fetcherScript: here };
  const provider = new YahooMarketDataProvider({ ...options, streamScript: missing });
  expect(provider).toMatchObject({ dataMode: 'delayed', dataDelay: 900 });
  expect(provider.health()).toMatchObject({ available: false, missingFiles: [missing] });
  expect(new YahooMarketDataProvider({ ...options, streamScript: here }).health().available).toBe(
    true,
  );
  // toBe compares identity: the fetcher's answer must come back as the same object.
  expect(await provider.getHistoricalBars({ symbol: 'A' })).toBe(answer);
  // This matcher treats an undefined property like an absent one, so an unset signal in the
  // options would not fail it.
  expect(fetchBars).toHaveBeenCalledWith({ symbol: 'A' }, { providerId: 'yf' });
});

it('Alpaca passes its keys only to the fetcher', async () => {
  const fetchBars = vi.fn(async () => answer);
  const keys = { apiKeyId: 'id', apiSecretKey: 'secret', source: 'env' as const };
  const place = { baseUrl: 'https://data.example', feed: 'sip', adjustment: 'split' };
  let configured = false;
  const credentials = {
    // Reads `configured` at each call, so changing the variable changes the next report of the
    // same provider.
    describe: () => ({ configured, source: 'env' as const, firestoreDoc: 'a/b' }),
    getCredentials: async () => ({ ...keys, ...place }),
  };
  const provider = new AlpacaHistoricalDataProvider(fetchBars, credentials);
  expect(provider.health()).toMatchObject({
    available: false,
    missingCredentials: ['app-owned Alpaca market data credentials'],
  });
  configured = true;
  expect(provider.health()).toMatchObject({ available: true, missingCredentials: [] });
  // toMatchObject ignores additional properties, so the whole report is searched for the secret as
  // text.
  expect(JSON.stringify(provider.health())).not.toContain('secret');
  await provider.getHistoricalBars({ symbol: 'A', barSize: '1 week' });
  // The keys travel as environment variables for the fetcher, apart from the request. The bar size
  // '1 week' must arrive in its normalized form, '7 days'.
  expect(fetchBars).toHaveBeenCalledWith(
    { symbol: 'A', barSize: '7 days' },
    {
      providerId: 'alpaca',
      extraEnv: {
        ALPACA_MARKET_DATA_API_KEY_ID: 'id',
        ALPACA_MARKET_DATA_API_SECRET_KEY: 'secret',
        ALPACA_MARKET_DATA_BASE_URL: 'https://data.example',
        ALPACA_MARKET_DATA_FEED: 'sip',
        ALPACA_MARKET_DATA_ADJUSTMENT: 'split',
      },
    },
  );
});
