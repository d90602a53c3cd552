import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { WAIT_TIMEOUT_MS } from '../../tests/helpers/wait-timeout';
import { startIbGatewayStandIn } from '../../stand-ins/ib-gateway';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../../stand-ins/market-feed';
import { runToCompletion } from '../platform/run-to-completion';
import { barSizeToSeconds } from '../shared/bar-sizes';
import { findBarStart } from '../shared/bar-starts';
import { addDays } from '../shared/calendar-dates';
import type { ProviderBarsPayload } from '../shared/historical-bars';
import { etDateOf, etTimeOf } from '../shared/market-time';
import { isTradingDay, marketEarlyClose } from '../shared/trading-calendar';
import { python } from '../../tests/helpers/python';

const script = path.join(import.meta.dirname, '../historical_data_fetcher.py');

/** The last five completed trading days, in order. */
const days: string[] = [];
for (let day = addDays(etDateOf(Date.now())!, -1); days.length < 5; day = addDays(day, -1)) {
  if (isTradingDay(day)) days.unshift(day);
}
const [first = '', , , , last = ''] = days;

let feed: MarketFeedStandIn;
let folder: string;
beforeAll(async () => {
  feed = await startMarketFeedStandIn();
});
afterAll(() => feed.stop());
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'bars-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

async function fetchBars(
  symbol: string,
  options: Record<string, string>,
  env: NodeJS.ProcessEnv = feed.environment,
): Promise<ProviderBarsPayload> {
  const all = { 'start-date': first, 'end-date': last, 'parquet-root': folder, ...options };
  const args = Object.entries(all).flatMap(([name, value]) =>
    value ? [`--${name}`, value] : [`--${name}`],
  );
  const { stdout } = await runToCompletion(python, ['-u', script, '--symbol', symbol, ...args], {
    timeoutMs: WAIT_TIMEOUT_MS,
    env: { ...process.env, QELT_DATA_ROOT: folder, ...env },
  });
  expect(stdout.trim().split('\n')).toHaveLength(1);
  return JSON.parse(stdout) as ProviderBarsPayload;
}

const nowhere = { YAHOO_FINANCE_CHART_BASE: 'http://127.0.0.1:9' };

describe('historical_data_fetcher.py', () => {
  it('caches completed days', async () => {
    const options = { 'provider-id': 'yf', 'bar-size': '1 min' };
    const fetched = await fetchBars('BRK.B', options);
    expect(fetched).toMatchObject({ success: true, cache: { fetchedDates: days, errors: 0 } });
    expect(fetched.request['symbol']).toBe('BRK.B');
    const cached = await fetchBars('BRK.B', options, nowhere);
    expect(cached.cache).toMatchObject({ cachedDates: days, misses: 0 });
    expect(cached.data).toEqual(fetched.data);
    const stamps = cached.data.map(({ date }) => date);
    expect(stamps).toEqual([...new Set(stamps)].sort());
    expect(etTimeOf(stamps[0])).toBe('09:30:00');
  });

  it('returns the same bars from Yahoo and Alpaca, with the start times of live bars', async () => {
    for (const size of ['5 mins', '20 mins', '1 hour', '2 hours', '1 day', '1 week']) {
      const options = { 'bar-size': size, 'extended-hours': '' };
      const yahoo = await fetchBars('AAPL', { ...options, 'provider-id': 'yf' });
      const alpaca = await fetchBars(
        'AAPL',
        { ...options, 'provider-id': 'alpaca' },
        { ...feed.environment, ALPACA_MARKET_DATA_FEED: 'sip' },
      );
      expect(alpaca.data.length, size).toBeGreaterThan(0);
      expect(alpaca.data, size).toEqual(yahoo.data);
      const stamps = alpaca.data.map(({ date }) => Date.parse(date));
      const liveStamps = stamps.map((at) => findBarStart(at, barSizeToSeconds(size)!, 'AAPL'));
      expect(liveStamps, `live bars of ${size} go on with them`).toEqual(stamps);
    }
  });

  it.each([
    [200, '{"chart": <html>', "YF sent an answer that can't be read."],
    [200, '{"chart":{"result":[{"timestamp":[1]}]}}', "YF sent an answer that can't be read."],
    [429, 'Too Many Requests', 'YF takes no more requests for now (HTTP 429). Try again later.'],
    [500, '', 'YF failed with HTTP 500.'],
  ])('after status %i and %j keeps the cached days', async (status, body, error) => {
    const fault = { status, body };
    const options = { 'provider-id': 'yf', 'bar-size': '5 mins' };
    await fetchBars('AAPL', { ...options, 'end-date': first });
    feed.failNext(fault);
    const failed = await fetchBars('AAPL', { ...options, 'start-date': last });
    expect(failed).toMatchObject({ success: false, error, data: [] });
    feed.failNext(fault);
    const partial = await fetchBars('AAPL', options);
    expect(partial).toMatchObject({ success: true, warnings: [error] });
    expect(partial.cache).toMatchObject({ cachedDates: [first], unresolvedDates: days.slice(1) });
    const whole = await fetchBars('AAPL', options);
    expect(whole.cache).toMatchObject({ hits: 1, fetched: 4, errors: 0 });
  });

  it('masks the keys that an error of Alpaca quotes', async () => {
    feed.failNext({ status: 403, body: '{"message":"unknown pair local-key:local-secret"}' });
    const { error } = await fetchBars('AAPL', { 'provider-id': 'alpaca', 'bar-size': '1 day' });
    expect(error).toBe('unknown pair ***:***');
  });

  it('handles ten concurrent requests', async () => {
    const symbols = ['AAPL', 'AMD', 'AMZN', 'BA', 'BAC', 'COST', 'CRM', 'CVX', 'DIS', 'F'];
    const options = { 'provider-id': 'yf', 'bar-size': '1 min' };
    const ask = (env?: NodeJS.ProcessEnv) =>
      Promise.all(symbols.map((symbol) => fetchBars(symbol, options, env)));
    const fetched = await ask();
    expect(fetched.map(({ success, warnings }) => [success, warnings])).toEqual(
      symbols.map(() => [true, []]),
    );
    const cached = await ask(nowhere);
    expect(cached.map(({ data }) => data)).toEqual(fetched.map(({ data }) => data));
  });
});

describe('historical_data_fetcher.py with Interactive Brokers', () => {
  it('splits requests to respect the duration limits of IB Gateway', async () => {
    const gateway = await startIbGatewayStandIn({ prices: { 'BRK B': 500 } });
    try {
      const options = { 'provider-id': 'ib', port: String(gateway.port) };
      const ask = async (size: string) => {
        const before = gateway.received.length;
        const { success, cache, data } = await fetchBars('BRK.B', { ...options, 'bar-size': size });
        expect([success, cache.fetched, data[0]?.close], size).toEqual([true, 5, 500]);
        const requests = gateway.received.slice(before).filter(({ fields }) => fields[0] === '20');
        return requests.map(({ fields }) => fields.slice(16, 18).join(', '));
      };
      expect(await ask('1 hour')).toHaveLength(1);
      expect(await ask('1 day')).toHaveLength(1);
      const parts = await ask('10 secs');
      expect(new Set(parts)).toEqual(new Set(['10 secs, 14400 S']));
      expect(parts.length).toBeGreaterThan(5);

      const unknown = await fetchBars('NOPE', options);
      expect(unknown.error).toBe('No security definition has been found for the request');
    } finally {
      await gateway.stop();
    }
    const gone = { 'provider-id': 'ib', port: String(gateway.port), 'bar-size': '5 mins' };
    const { success, error } = await fetchBars('BRK.B', gone);
    expect([success, error]).toEqual([false, expect.stringMatching(/^API connection failed at/)]);
  });
});

it('has the same trading days and early closes as the server', async () => {
  const code = `
from datetime import date
from helper_lib.trading_calendar import days_between, is_trading_day, regular_close
for day in days_between(date(1990, 1, 1), date(2040, 12, 31)):
    if is_trading_day(day):
        print(day, regular_close(day) // 60)`;
  const { stdout } = await runToCompletion(python, ['-c', code], {
    cwd: path.dirname(script),
    timeoutMs: WAIT_TIMEOUT_MS,
  });
  const expected: string[] = [];
  for (let day = '1990-01-01'; day <= '2040-12-31'; day = addDays(day, 1)) {
    if (isTradingDay(day)) expected.push(`${day} ${marketEarlyClose(day) ? 13 : 16}`);
  }
  expect(stdout.trim().split('\n')).toEqual(expected);
});
