/*
 * Asks one generated market for bars and quotes at a fixed moment and checks that they agree with
 * each other. It also covers which trading hours and days count, and which symbols are known. The
 * moment is always passed in, so the real clock has no influence.
 */
import { expect, test } from 'vitest';
import { createGeneratedMarket } from './generated-market';

const market = createGeneratedMarket();
/** A Monday, 10:30 in New York. */
const now = Date.parse('2026-03-02T15:30:00Z');
const [second, minute, day] = [1000, 60_000, 86_400_000];

test('bars of all sizes and quotes are built from the same trades', () => {
  const minuteBar = market.bars('AAPL', now - minute, now, minute, false)[0]!;
  // One minute in steps of 5 seconds gives 60 / 5 = 12 parts.
  const parts = market.bars('AAPL', now - minute, now, 5 * second, false);
  expect(parts).toHaveLength(12);
  expect(parts.reduce((sum, { volume }) => sum + volume, 0)).toBe(minuteBar.volume);
  expect([parts[0]!.open, parts.at(-1)!.close]).toEqual([minuteBar.open, minuteBar.close]);

  const quote = market.quote('AAPL', now)!;
  expect(quote.last).toBe(minuteBar.close);
  const [today] = market.bars('AAPL', now - 11 * 3_600_000, now, day, true);
  expect(today!.close).toBe(quote.regularPrice);
});

test('distinguishes regular hours, extended hours and weekends', () => {
  const starts = (regularHours: boolean) =>
    new Date(market.bars('AAPL', now - day / 2, now, minute, regularHours)[0]!.startsAt);
  // 14:30 UTC is 9:30 in New York, and 09:00 UTC is 4:00.
  expect(starts(true)).toEqual(new Date('2026-03-02T14:30:00Z'));
  expect(starts(false)).toEqual(new Date('2026-03-02T09:00:00Z'));
  // The range starts on Tuesday 17 February: 4 + 5 + 1 trading days, spread over 3 weeks.
  const sizes = [day, 7 * day].map((size) => market.bars('AAPL', now - 13 * day, now, size, true));
  expect(sizes.map((bars) => bars.length)).toEqual([10, 3]);
});

test('knows share classes in IB’s notation, and no currencies', () => {
  expect(market.quote('BRK B', now)).not.toBeNull();
  expect(market.quote('BTC-USD', now)).toBeNull();
});
