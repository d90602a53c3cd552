/**
 * Scanner and company research on the assembled server, with the real scripts and the stand-ins.
 */
import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { addDays, toCalendarDate } from '../app/shared/calendar-dates';
import type { IbFundamentalsReply } from '../app/shared/ib-fundamentals';
import type { MarketOverviewReply } from '../app/shared/market-overview';
import type { ResearchSnapshot } from '../app/shared/research-snapshots';
import {
  isScannerAlert,
  type ScannerDetailReply,
  type ScannerRow,
  type ScannerScanReply,
} from '../app/shared/scanner';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startIbGatewayStandIn } from '../stand-ins/ib-gateway';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { startSecStandIn } from '../stand-ins/sec';
import { startServer, type TestServer } from './helpers/server';

/**
 * These start before the server, whose environment needs their addresses and port. The whole file
 * shares them and one server, so caches and the Gateway's mode carry over from test to test.
 */
const [feed, sec, gateway] = await Promise.all([
  startMarketFeedStandIn(),
  startSecStandIn(),
  startIbGatewayStandIn({ prices: { AAPL: 200, MSFT: 300 } }),
]);
const agentTools = installAgentToolStandIns();
let server: TestServer;

beforeAll(async () => {
  const env = {
    ...feed.environment,
    ...sec.environment,
    ...agentTools.env,
    IB_PORT: String(gateway.port),
  };
  server = await startServer({ env });
});
// The server stops first, while the services that it calls are still there.
afterAll(async () => {
  await server.stop();
  agentTools.stop();
  await Promise.all([feed.stop(), sec.stop(), gateway.stop()]);
});

/**
 * The type is only asserted, and the status isn't checked: the body of a failed request comes back
 * in the same way, which the tests for unknown symbols rely on.
 */
const get = async <Reply>(address: string) => (await server.call(`/api/${address}`)).body as Reply;
const rateLimit = { status: 429, body: 'Too Many Requests' };

describe('the scanner', () => {
  test('ranks the market, and pushes its alerts to a subscriber', async () => {
    const { data, warnings } = await get<ScannerScanReply>(
      'scanner/scan?minCap=1e11&minPrice=50&limit=5&deepLimit=6',
    );
    expect([data.length, warnings]).toEqual([5, []]);
    const scores = data.map((row) => row.opportunityScore);
    // The copy is sorted from high to low, so equal scores may stand in either order.
    expect(scores).toEqual(scores.toSorted((a, b) => b - a));
    for (const row of data) {
      expect(row.sector).not.toBe('N/A');
      expect(row).not.toHaveProperty('news');
      // A number that couldn't be computed, such as NaN, turns into null in JSON, so this finds
      // failed calculations in any column.
      expect(JSON.stringify(row)).not.toContain('null');
    }
    const snapshots: ScannerRow[][] = [];
    server
      .connect()
      .on('scanner-alerts-snapshot', (rows) => snapshots.push(rows))
      .emit('subscribe-scanner-alerts');
    // The outer array has to match, too: exactly one snapshot, with those rows of the scan above
    // that count as alerts, in the same order.
    await vi.waitFor(() => expect(snapshots).toEqual([data.filter(isScannerAlert)]));
  });

  test('distinguishes an unknown symbol from a failing source', async () => {
    const { data } = await get<ScannerDetailReply>('scanner/detail/brk.b');
    // The symbol was asked for in lower case and comes back in upper case. For a list, an object
    // with a length compares nothing but the number of items.
    expect(data).toMatchObject({
      symbol: 'BRK.B',
      sector: 'Financial Services',
      news: { length: 3 },
    });
    expect(data!.indicators.vwap).toBeGreaterThan(0);
    expect(await get('scanner/detail/-NOSUCH')).toMatchObject({ found: false, data: null });
    // A refusal by the source has to surface as an error with its reason. Reported as not found,
    // it would look as if MSFT didn't exist.
    feed.failNext(rateLimit);
    const { status, body } = await server.call('/api/scanner/detail/MSFT');
    expect([status, (body as { details: string }).details]).toEqual([
      500,
      'Yahoo Finance rate limit reached (HTTP 429). Try again later.',
    ]);
  });

  test('returns the stored scan when Yahoo fails, also after a restart', async () => {
    // Without the forced refresh, the second request could be answered from the cache and never
    // meet the failure.
    const address = 'scanner/scan?symbols=aapl,f&forceRefresh=true';
    const { data } = await get<ScannerScanReply>(address);
    // Ends the process, so the rows that come back afterwards can't be from its memory.
    await server.restart();
    feed.failNext(rateLimit);
    // Both symbols return with the same rows as before, marked as stale, and the warning tells
    // why.
    expect(await get(address)).toMatchObject({
      count: 2,
      data,
      cache: { fromCache: true, stale: true },
      warnings: ['Fresh scanner refresh was rate-limited; showing cached scanner results.'],
    });
  });

  test('builds the whole overview', async () => {
    const { indices, capitalFlow, macro, sectors, ...rest } =
      await get<MarketOverviewReply>('market/overview');
    // Compares the lengths of all four lists at once, so a failure shows each of them.
    expect([indices, capitalFlow, macro, sectors].map(({ length }) => length)).toEqual([
      4, 7, 6, 11,
    ]);
    expect(JSON.stringify([capitalFlow, sectors])).not.toContain('null');
    expect(rest).toMatchObject({ warnings: [], intradayPulse: { series: { length: 3 } } });
    expect(rest.breadth!.advancing + rest.breadth!.declining).toBeGreaterThan(0);
  });
});

describe('the research snapshot', () => {
  test('combines filings, fundamentals and bars, and is then cached', async () => {
    const first = await get<ResearchSnapshot>('research/aapl/snapshot');
    expect(first).toMatchObject({
      warnings: [],
      company: { name: 'Apple Inc.' },
      market: { source: 'yf_historical' },
      earnings: { latestResultsFiling: { form: '10-Q' } },
      filings: { length: 15 },
      sources: { length: 10 },
    });
    expect(JSON.stringify(first.fundamentals)).not.toContain('null');
    // Asks in upper case after the lower case above: both spellings have to lead to the same
    // cached copy.
    const { cache } = await get<ResearchSnapshot>('research/AAPL/snapshot');
    expect(cache).toMatchObject({ sec: { fromCache: true }, market: { fromCache: true } });
  });

  test('sends the SEC figures without waiting for the market', async () => {
    feed.failNext({ status: 500, body: '' });
    // Prices that weren't asked for are unavailable, but that is no failure, so there is no
    // warning.
    expect(await get<ResearchSnapshot>('research/AAPL/sec-snapshot')).toMatchObject({
      company: { name: 'Apple Inc.' },
      fundamentals: { currency: 'USD' },
      market: { source: 'unavailable' },
      warnings: [],
    });
    // The failure still waits for the first request for prices.
    const { warnings } = await get<ResearchSnapshot>('research/F/snapshot');
    // F has no daily bars in the cache yet, so this request has to ask Yahoo and meets the failure
    // set above.
    expect(warnings[0]).toMatch(/Yahoo daily bars unavailable: /);
  });

  test('fetches the figures again after an update of the app', async () => {
    await get('research/NVDA/snapshot');
    const file = path.join(server.folder, 'data/stock_research/cache/sec_NVDA.json');
    const stored = JSON.parse(await readFile(file, 'utf8')) as object;
    // Makes the stored copy look as if another version of the app had written it. Its figures are
    // removed, so if it were used all the same, the currency below would be missing.
    await writeFile(file, JSON.stringify({ ...stored, appVersion: '0.0.1', fundamentals: null }));
    const { cache, fundamentals } = await get<ResearchSnapshot>('research/NVDA/snapshot');
    expect([cache.sec?.fromCache, fundamentals?.currency]).toEqual([false, 'USD']);
  });

  test('finds a share class written with a dot, and keeps a fund’s name and filings', async () => {
    expect(await get<ResearchSnapshot>('research/BRK.B/snapshot')).toMatchObject({
      company: { name: 'Berkshire Hathaway Inc.' },
      warnings: [],
    });
    // A fund without company figures is no failure of the SEC: the name and filings stay, and only
    // the figures are null.
    expect(await get<ResearchSnapshot>('research/SPY/snapshot')).toMatchObject({
      company: { name: 'SPDR S&P 500 ETF' },
      filings: { length: 15 },
      fundamentals: null,
      warnings: ['The SEC has no company figures for SPY, as for most funds.'],
    });
  });

  // A refusal, a reply of the wrong shape, and 50 MB of spaces, which has to fail for its size.
  test.each([
    [{ status: 403, body: '<html>' }, 'HTTP 403 from'],
    [{ status: 200, body: '{"error":"busy"}' }, "can't be read"],
    [{ status: 200, body: ' '.repeat(50e6) }, 'too large'],
  ])('turns a failure of the SEC into a warning (%#)', async (fault, text) => {
    sec.failNext(fault);
    // Earlier tests have cached the figures of AAPL, so only a forced refresh reaches the SEC and
    // its fault.
    const { warnings, fundamentals, company } = await get<ResearchSnapshot>(
      'research/AAPL/snapshot?forceRefresh=true',
    );
    // Without the SEC there is no company name either, and the symbol takes its place.
    expect([fundamentals, company.name]).toEqual([null, 'AAPL']);
    expect(warnings[0]).toMatch(new RegExp(`^SEC data unavailable: .*${text}`));
  });

  test('keeps the cached year when Yahoo refuses the last days', async () => {
    // Some of them are trading days, whatever the day, and no other test has asked for them.
    const cachedUntil = addDays(toCalendarDate(Date.now()), -6);
    // If today is 2026-03-20, this caches 2025-02-27 to 2026-03-14. That is more than the 52 weeks
    // needed below, and leaves only the last six days to fetch.
    const year = `startDate=${addDays(cachedUntil, -380)}&endDate=${cachedUntil}&barSize=1 day`;
    await get(`strategy-backtest/historical-bars/AMD?provider=yahoo&${year}`);
    feed.failNext(rateLimit);
    const { market } = await get<ResearchSnapshot>('research/AMD/snapshot');
    // The refused days don't discard the cached ones, nor do they make the snapshot turn to IB.
    expect(market.source).toBe('yf_historical');
    expect(market.snapshot.high52Week).toBeGreaterThan(0);
  });

  test('falls back to IB for the bars, even if a month of them is cached', async () => {
    const today = toCalendarDate(Date.now());
    // Unlike the year in the test above, 30 days are too few for the snapshot, so they mustn't
    // pass for a complete answer.
    const month = `startDate=${addDays(today, -30)}&endDate=${today}&barSize=1 day`;
    await get(`strategy-backtest/historical-bars/MSFT?provider=yahoo&${month}`);
    feed.failNext({ status: 500, body: '' });
    const { market, warnings } = await get<ResearchSnapshot>('research/MSFT/snapshot');
    expect(warnings[0]).toMatch(/^Yahoo daily bars unavailable: /);
    expect(market).toMatchObject({ source: 'ib_historical', snapshot: { lastPrice: 300 } });
  });
});

describe('fundamentals', () => {
  // Forces a refresh, so that each call asks the sources again. The value is in capitals to show
  // that its case doesn't matter.
  const fetchFresh = () =>
    get<IbFundamentalsReply>('ai/research-fundamentals/AAPL?forceRefresh=TRUE');

  test.each(['refuse', 'silent'] as const)(
    'come from Yahoo when the Gateway is set to %s',
    async (mode) => {
      // The mode lasts beyond this test, so the next one has to set its own.
      gateway.answerFundamentals(mode);
      expect(await fetchFresh()).toMatchObject({
        source: 'yfinance',
        analystRating: 'buy',
        notes: { length: 1 },
        recentRatings: { length: 4 },
      });
    },
  );

  test("prefer IB's report, and use the stored copy when neither source replies", async () => {
    // The report has to come first: it leaves the stored copy that is used once both sources fail.
    gateway.answerFundamentals('report');
    const fresh = await fetchFresh();
    expect(fresh).toMatchObject({
      source: 'ib',
      marketCap: 2e11,
      dividendYieldPct: 1,
      analystRating: 'strong_buy',
    });
    expect(fresh.priceToBook).toBeGreaterThan(0);
    gateway.answerFundamentals('refuse');
    feed.failNext(rateLimit);
    // Everything but the cache state and the warning equals the first reply. The copy was stored a
    // moment ago, so it isn't stale even though the refresh failed.
    expect(await fetchFresh()).toEqual({
      ...fresh,
      cache: { fromCache: true, isStale: false },
      warning: expect.stringMatching(/^Yahoo Finance/) as string,
    });
    expect(await get('ai/research-fundamentals/NOSUCH')).toMatchObject({
      success: false,
      error: 'No fundamentals found for NOSUCH.',
    });
  });
});

test('a company description is generated once', async () => {
  const address = 'ai/company-description/f?companyName=Ford&sicDescription=Cars';
  const first = await get<{ description: string }>(address);
  expect(first.description).toContain('Ford (F) does business in Cars.');
  // Even a forced refresh returns the stored text, so the description isn't generated a second
  // time.
  expect(await get(`${address}&forceRefresh=TRUE`)).toEqual({ ...first, fromCache: true });
});

// A numeric symbol with a suffix, one with a space once decoded, and a lone sign: each has to be
// turned down as a bad request.
test.each([
  'ai/company-description/6758.T',
  'ai/research-fundamentals/A%20B',
  'research/$/snapshot',
])('%s is rejected', async (address) => {
  expect((await server.call(`/api/${address}`)).status).toBe(400);
});
