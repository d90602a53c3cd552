/*
 * Checks the price, change and volume derived from hand-made 1D, 5D and 1M series. The bars lie
 * around one Thursday and Friday, with evening and premarket bars that a mix-up of days would
 * count wrongly.
 */
import { expect, it } from 'vitest';
import type { MarketBar } from '../../../../shared/market-bars';
import { deriveResearchQuote } from './quote';

/** `time` is a day and time of March 2025 in New York, before daylight saving began on the 9th. */
function bar(time: string, close: number, volume = 0): MarketBar {
  // The written offset makes the result independent of the machine's time zone: '06T19:55' becomes
  // 00:55 UTC on the 7th.
  const date = new Date(`2025-03-${time}-05:00`).toISOString();
  return { date, open: close - 1, high: close, low: close - 1, close, volume };
}

const quoteOf = (...series: (MarketBar[] | null)[]) =>
  deriveResearchQuote(
    'AAPL',
    series.map((bars) => ({ label: '', bars, loading: false, error: null })),
  );

/**
 * Thursday's close of 100 makes the change and the percent change the same number, so one column
 * serves for both.
 */
const untilThursday = [bar('05T09:30', 80), bar('06T09:30', 100)];
const untilFriday = [...untilThursday, bar('07T09:30', 110)];
// After 19:00 in New York it is the next day in UTC.
const thursdayEvening = bar('06T19:55', 101, 5_000);
const premarket = bar('07T08:00', 102, 10);
const noon = bar('07T12:00', 110, 200);
const evening = bar('07T19:55', 95, 3);

// The columns are the 1D bars, the 1M bars, the last price, the change and the volume. Thursday
// evening's 5,000 must not count: Friday evening gives 10 + 200 + 3 = 213.
it.each([
  ['before the open', [thursdayEvening, premarket], untilThursday, 102, 2, 10],
  ['during the session', [thursdayEvening, premarket, noon], untilFriday, 110, 10, 210],
  ['in the evening', [thursdayEvening, premarket, noon, evening], untilFriday, 95, -5, 213],
])(
  "computes the change from the previous day's close %s",
  (_, day, month, last, change, volume) => {
    expect(quoteOf(day, [], month)).toEqual({
      lastPrice: last,
      previousClose: 100,
      change,
      changePercent: change,
      volume,
      lastUpdate: day.at(-1)!.date,
    });
  },
);

// With an empty 1D series, Friday is taken from the 5D bars: 110 - 100 = 10, and 10 + 200 = 210 in
// volume.
it('uses the last day of the 5D series on a Sunday', () => {
  const week = [thursdayEvening, premarket, noon];
  expect(quoteOf([], week, untilFriday)).toMatchObject({ change: 10, volume: 210 });
  // The day's open is no previous close.
  expect(quoteOf([], week, null)).toMatchObject({ previousClose: null, change: null });
  expect(quoteOf([], null, untilFriday)).toBeNull();
});

// The only daily bar is that of the 5th, and its close of 80 must not pass for the missing 6th.
it("has no change when the previous day's bars are missing", () => {
  const series = [[noon], [], untilThursday.slice(0, 1)].map((bars, index) => ({
    label: '',
    bars,
    missingDates: index === 2 ? ['2025-03-06'] : [],
    loading: false,
    error: null,
  }));
  expect(deriveResearchQuote('AAPL', series)).toMatchObject({ previousClose: null, change: null });
});

// The expected 89 is the open of the bar on the 7th, one below its close of 90, and not the 81 at
// which the bar before closed.
it('computes a crypto pair’s change from its first price of the day', () => {
  const bars = [bar('06T11:55', 70, 1), bar('06T12:05', 81, 2), bar('07T12:00', 90, 3)];
  const week = { label: '', bars, loading: false, error: null };
  expect(deriveResearchQuote('BTC-USD', [{ ...week, bars: null }, week, week])).toMatchObject({
    previousClose: 89,
    change: 1,
    volume: 3,
  });
});

// Zero is a valid close, so the change is 110 - 0, but a percentage would divide by zero.
it('has no percent change when the previous close is zero', () => {
  const quote = quoteOf([noon], [], [bar('06T09:30', 0)]);
  expect(quote).toMatchObject({ change: 110, changePercent: null });
});
