/*
 * Tests the generated history for repeatability, range and size limit, and the stream for the
 * order of its messages. Fake timers drive the stream, so its seconds pass without waiting.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { RealtimeStreamMessage } from '../types';
import { SimulationMarketDataProvider } from './simulation';

const provider = new SimulationMarketDataProvider();
const day = { symbol: 'aapl', startDate: '2024-06-03', endDate: '2024-06-03' };

test('returns the same bars each time, near the base price of the symbol', async () => {
  const { data, request, coverage } = await provider.getHistoricalBars(day);
  expect(request).toMatchObject({ symbol: 'AAPL', barSize: '1 min' });
  expect(coverage).toMatchObject({
    firstBar: '2024-06-03T09:30:00.000Z',
    lastBar: '2024-06-03T16:00:00.000Z',
  });
  // The end time is included: 390 minutes from 09:30 to 16:00 give 391 bars.
  expect(data).toHaveLength(391);
  expect((await provider.getHistoricalBars(day)).data).toEqual(data);
  const prices = data.flatMap(({ high, low }) => [high, low]);
  // The two waves swing by 1.8 and 0.7 either way, 5 in total. Highs add at most 0.24 and lows
  // subtract at most 0.16, so the spread stays near 5.4.
  expect(Math.max(...prices) - Math.min(...prices)).toBeLessThan(6);
  for (const { open, high, low, close } of data) {
    expect(high).toBeGreaterThan(Math.max(open, close));
    expect(low).toBeLessThan(Math.min(open, close));
  }

  const month = await provider.getHistoricalBars({ ...day, endDate: '2024-07-03' });
  // Thirty days of minutes, nights included, would be over 43,000 bars, so the limit cuts the
  // answer.
  expect(month.count).toBe(5000);
});

afterEach(() => void vi.useRealTimers());

test('emits a tick per second for each symbol until it is unsubscribed', () => {
  // Must come before the first subscription, which creates the interval.
  vi.useFakeTimers();
  const messages: RealtimeStreamMessage[] = [];
  const stream = provider.createRealtimeStream({
    onMessage: (message) => messages.push(message),
    onError: () => undefined,
    onExit: () => undefined,
  });
  stream.subscribe('aapl', '5');
  stream.subscribe('msft', '5');
  vi.advanceTimersByTime(1000);
  // Written in capitals, unlike the subscription, because both must lead to the same symbol.
  stream.unsubscribe('MSFT');
  vi.advanceTimersByTime(1000);
  expect(messages.map(({ type, symbol }) => `${type} ${symbol}`)).toEqual([
    'subscribed AAPL',
    'subscribed MSFT',
    'tick AAPL',
    'tick MSFT',
    'unsubscribed MSFT',
    'tick AAPL',
  ]);
  const lastTick = messages.at(-1);
  expect(lastTick).toMatchObject({ aggregateBar: true, last_price: lastTick?.['close'] });
  stream.unsubscribe('AAPL');
  expect(stream.isRunning()).toBe(false);
  // Removing the last symbol must also clear the interval, not just silence it.
  expect(vi.getTimerCount()).toBe(0);
});
