import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { tradingApi } from '../../foundation/api';
import { fetchBackgroundOhlc } from './background-bars';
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

test('strategies ask for each pair once, and only while they are active', () => {
  const scope = { selectedSymbol: 'SPY', watchlistSymbols: ['MSFT', 'AAPL'] };
  const pairs = getStrategySubscriptionPairs(
    [
      strategy('1 min', {}, { runScope: 'watchlist' }),
      strategy('5 mins', {}, { symbols: [' aapl '], contextSymbols: ['qqq'] }),
      strategy('5 mins', {}, { symbols: ['TSLA'], status: 'paused' }),
      strategy('5 mins', {}, { runScope: 'symbols', symbols: [] }),
    ],
    scope,
  );
  expect(pairs.map(({ symbol, barSize }) => `${symbol} ${barSize}`)).toEqual([
    'AAPL 1 min',
    'AAPL 5 mins',
    'MSFT 1 min',
    'QQQ 1 min',
    'QQQ 5 mins',
  ]);
});

describe('the bars that strategies begin with', () => {
  const ask = vi.spyOn(tradingApi, 'getTradingMonitorOhlc');
  const bars = Array.from({ length: 700 }, (_, index) => ({
    date: new Date(Date.UTC(2026, 0, 5, 15) + index * 15_000).toISOString(),
    ...{ open: 1, high: 1, low: 1, close: 1, volume: 1 },
  }));

  beforeEach(() => {
    ask.mockReset();
    ask.mockResolvedValue({ success: true, data: bars } as never);
    vi.useFakeTimers({ now: 0 });
    return () => vi.useRealTimers();
  });

  test.each([
    ['15 secs', '2 H', 480],
    ['1 min', '1 D', 600],
    ['1 day', '2 Y', 600],
  ])('in %s span %s', async (barSize, duration, count) => {
    expect(await fetchBackgroundOhlc('SPY', 'a day', barSize)).toHaveLength(count);
    expect(ask).toHaveBeenCalledWith('SPY', 'a day', expect.objectContaining({ duration }));
  });

  it('are asked for once a minute, by whoever needs them', async () => {
    await Promise.all([
      fetchBackgroundOhlc('AMD', 'a day', '1 min'),
      fetchBackgroundOhlc('amd', 'a day', '1 min'),
    ]);
    vi.advanceTimersByTime(59_000);
    await fetchBackgroundOhlc('AMD', 'a day', '1 min');
    expect(ask).toHaveBeenCalledOnce();
    vi.advanceTimersByTime(2000);
    await fetchBackgroundOhlc('AMD', 'a day', '1 min');
    expect(ask).toHaveBeenCalledTimes(2);
  });

  it('are asked for again after a refusal, which is never an empty list', async () => {
    ask.mockResolvedValueOnce({ success: false, error: 'No provider', data: [], count: 0 });
    await expect(fetchBackgroundOhlc('IBM', 'a day', '1 min')).rejects.toThrow('No provider');
    expect(await fetchBackgroundOhlc('IBM', 'a day', '1 min')).toHaveLength(600);
  });
});
