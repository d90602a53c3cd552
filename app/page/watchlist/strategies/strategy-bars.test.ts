import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { MarketBar } from '../../../shared/market-bars';
import type { OhlcDataReply } from '../../../shared/ohlc-data';
import { tradingApi } from '../../foundation/api';
import { planStrategies } from '../../strategy-engine';
import { fetchBackgroundOhlc } from './background-bars';
import { joinHistory } from './strategy-series';
import { getStrategyBarSizes, getStrategySubscriptionPairs } from './subscription-pairs';

const strategy = (
  evaluationTime: string,
  metadata: object,
  fields: Partial<ClientStrategyDocument> = {},
): ClientStrategyDocument => ({
  id: evaluationTime,
  status: 'active',
  definition: { trigger: { evaluationTime } },
  code: `module.exports = { metadata: ${JSON.stringify(metadata)}, evaluate: () => null };`,
  ...fields,
});

test.each([
  ['5m', { requiredBarSizes: ['15 mins', '1 hour', '30 secs'] }, '30 secs,5 mins,15 mins,1 hour'],
  ['bar_close', { primaryBarSize: '2 mins' }, '2 mins'],
  ['1 min', { requiredBarSizes: ['1m', 'soon'] }, ''],
])('a strategy on %j with %j reads one-minute bars and %s', (time, metadata, others) => {
  const expected = ['1 min', ...others.split(',').filter(Boolean)];
  expect(getStrategyBarSizes(strategy(time, metadata))).toEqual(expected);
});

test('strategies subscribe to each pair once, and only while they are active', () => {
  const scope = { selectedSymbol: 'SPY', watchlistSymbols: ['MSFT', 'AAPL'] };
  const strategies = [
    strategy('1 min', {}, { runScope: 'watchlist' }),
    strategy('5 mins', {}, { symbols: [' aapl '], contextSymbols: ['qqq'] }),
    strategy('5 mins', {}, { symbols: ['TSLA'], status: 'paused' }),
    strategy('5 mins', {}, { runScope: 'symbols', symbols: [] }),
  ];
  const pairs = getStrategySubscriptionPairs(planStrategies(strategies, scope));
  expect(pairs.map(({ symbol, barSize }) => `${symbol} ${barSize}`)).toEqual([
    'AAPL 1 min',
    'AAPL 5 mins',
    'MSFT 1 min',
    'QQQ 1 min',
    'QQQ 5 mins',
  ]);
});

describe('fetchBackgroundOhlc', () => {
  const getDay = vi.spyOn(tradingApi, 'getTradingMonitorOhlc');
  const bars = Array.from({ length: 1500 }, (_, index) => ({
    date: new Date(Date.UTC(2026, 0, 5, 15) + index * 15_000).toISOString(),
    open: 1,
    high: 1,
    low: 1,
    close: 1,
    volume: 1,
  }));

  beforeEach(() => {
    getDay.mockReset();
    getDay.mockImplementation(async (_symbol, _day, request) => {
      return { success: true, barSize: request?.barSize, data: bars } as OhlcDataReply;
    });
  });

  test.each([
    ['15 secs', 480],
    ['1 min', 1440],
  ])('returns the day’s newest bars of %s, at most %d', async (barSize, count) => {
    expect(await fetchBackgroundOhlc('SPY', '2026-01-05', barSize)).toEqual(bars.slice(-count));
    expect(getDay).toHaveBeenCalledWith('SPY', '2026-01-05', expect.objectContaining({ barSize }));
  });

  it('repairs a bad print at the start of the day', async () => {
    const quiet = { open: 200, high: 200.1, low: 199.9, close: 200, volume: 9 };
    const print = { open: 170, high: 170, low: 170, close: 170, volume: 0 };
    const data = ['09:00', '09:01', '09:02'].map((time, index) => ({
      date: `2026-01-05T${time}:00Z`,
      ...(index === 0 ? print : quiet),
    }));
    getDay.mockResolvedValue({ success: true, barSize: '1 min', data } as OhlcDataReply);
    const [first] = (await fetchBackgroundOhlc('SPY', '2026-01-05', '1 min', 201))!;
    expect(first!.low).toBeGreaterThan(195);
  });

  const getPast = vi.spyOn(tradingApi, 'getHistoricalBarsForBacktest');

  // 200 bars of regular sessions before Monday, January 5; daily bars go back two years.
  test.each([
    ['5 mins', '2025-12-30'],
    ['30 mins', '2025-12-10'],
    ['1 hour', '2025-11-20'],
    ['4 hours', '2025-08-12'],
    ['1 day', '2024-01-06'],
  ])('requests bars of %s from %s on', async (barSize, startDate) => {
    getPast.mockResolvedValue({ success: true, data: bars, cache: {} } as never);
    expect(await fetchBackgroundOhlc('SPY', '2026-01-05', barSize)).toHaveLength(600);
    expect(getPast).toHaveBeenCalledWith('SPY', { startDate, endDate: '2026-01-05', barSize });
  });

  it('includes the day before for a crypto pair, which trades past midnight', async () => {
    getPast.mockResolvedValue({ success: true, data: bars, cache: {} } as never);
    expect(await fetchBackgroundOhlc('BTC-USD', '2026-01-06', '1 min')).toHaveLength(1440);
    const range = { startDate: '2026-01-05', endDate: '2026-01-06' };
    expect(getPast).toHaveBeenCalledWith('BTC-USD', { ...range, barSize: '1 min' });
  });

  it('rejects if days are missing', async () => {
    const cache = { missingDates: ['2026-01-05'] };
    const warnings = ['YF takes no more requests for now (HTTP 429).'];
    getPast.mockResolvedValue({ success: true, data: bars, cache, warnings } as never);
    await expect(fetchBackgroundOhlc('SPY', '2026-01-05', '1 hour')).rejects.toThrow('HTTP 429');
  });

  it('accepts that a day is missing which the provider lost long ago', async () => {
    const load = (date: string) => {
      const cache = { missingDates: [date], lostDates: [date] };
      const reply = {
        success: true,
        data: bars,
        cache,
        warnings: [`YF has no prices for ${date}.`],
      };
      getPast.mockResolvedValue(reply as never);
      return fetchBackgroundOhlc('MU', '2026-01-05', '1 day');
    };
    await expect(load('2026-01-02')).rejects.toThrow('no prices for 2026-01-02');
    expect(await load('2025-07-09')).toHaveLength(600);
  });

  it('returns null if the provider has only one-minute bars', async () => {
    getDay.mockResolvedValueOnce({ success: true, barSize: '1 min', data: bars } as OhlcDataReply);
    expect(await fetchBackgroundOhlc('SPY', '2026-01-05', '30 secs')).toBeNull();
  });

  it('rejects a failed request instead of returning an empty list', async () => {
    getDay.mockResolvedValueOnce({ success: false, error: 'No provider', data: [], count: 0 });
    await expect(fetchBackgroundOhlc('IBM', '2026-01-05', '1 min')).rejects.toThrow('No provider');
  });
});

describe('joinHistory', () => {
  const bar = (time: string, close: number): MarketBar => ({
    date: `2026-01-${time}:00.000Z`,
    open: close,
    high: close,
    low: close,
    close,
    volume: 1,
  });
  const history = [bar('05T15:28', 1), bar('05T15:29', 2)];
  const ended = bar('05T15:29', 9);
  const next = bar('05T15:30', 3);
  const yesterday = bar('04T15:30', 7);

  test.each([
    [
      'completes the last bar of the history with live trades',
      history,
      [ended, next],
      [],
      [1, 9, 3],
    ],
    [
      'keeps the history’s bar if the live one hasn’t changed since',
      history,
      [ended, next],
      [ended],
      [1, 2, 3],
    ],
    [
      'drops yesterday’s live bars if the day is empty',
      [],
      [yesterday, next],
      [yesterday, next],
      [3],
    ],
  ])('%s', (_case, read, live, before, closes) => {
    const joined = joinHistory(read, { live, before, day: '2026-01-05', barSize: '1 min' });
    expect(joined.map(({ close }) => close)).toEqual(closes);
  });
});
