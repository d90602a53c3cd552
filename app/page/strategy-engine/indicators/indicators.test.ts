/*
 * Checks the indicators, the rounding and the bar shapes against fixed figures, hand-made series
 * and the minute bars of the fixtures. The table of figures drives most indicators through one
 * lookup by name, and the cases after it cover what a table can't show: gaps, invalid arguments,
 * tiny prices and flat markets. Indicators are compared after rounding, so a change of the
 * rounding can break their cases too.
 */
import { describe, expect, it } from 'vitest';
import type { MarketBar } from '../../../shared/market-bars';
import { minuteBars } from '../fixtures/candles';
import figures from '../fixtures/indicator-figures.json';
import { aggregateBars, candleColor, crossedAbove, crossedBelow } from './bar-shapes';
import {
  atrWilder,
  averageRangePct,
  ema,
  highest,
  lowest,
  rateOfChange,
  realizedVolatilityPct,
  rsi,
  sma,
  vwap,
  type Bars,
} from './indicators';
import { percentDistance, ratio, roundHalfAway } from './rounding';

/**
 * Gives the indicators one signature, so that a row of the JSON can name any of them. Those that
 * take only bars ignore the period.
 */
const byName: Record<string, (bars: Bars, period: number) => number | null> = {
  sma,
  ema,
  rsi,
  atr: atrWilder,
  vwap,
  // Needs a wrapper, because the second argument is a field here: passed directly, the period
  // would be read as its name.
  highest: (bars) => highest(bars, 'high'),
  lowest: (bars) => lowest(bars, 'low'),
  rateOfChange,
  realizedVolatilityPct,
  averageRangePct,
};

/**
 * Builds one bar a minute. The range is 2 around each close, and a close of NaN makes the whole
 * bar's prices NaN.
 */
function barsOf(closes: number[], volume = 100): MarketBar[] {
  return closes.map((close, index) => ({
    date: new Date(Date.UTC(2026, 0, 5, 15, index)).toISOString(),
    open: close,
    high: close + 1,
    low: close - 1,
    close,
    volume,
  }));
}

describe('indicators', () => {
  // Expected values were calculated independently, in exact fractions.
  it.each(figures as [string, number, number, number | null][])(
    '%s over %s with %i bars is %s',
    (name, period, count, expected) => {
      expect(byName[name]!(minuteBars.slice(0, count), period)).toBe(expected);
    },
  );

  it('skip bars without a valid close', () => {
    const gap = barsOf([1, 2, NaN, 3, 4]);
    // The last four valid closes are 1, 2, 3 and 4, so the mean is 10 / 4. A fifth doesn't exist,
    // hence null below.
    expect(sma(gap, 4)).toBe(2.5);
    expect(sma(gap, 5)).toBeNull();
    // Starts with the mean of 1, 2 and 3, which is 2. The weight is 2 / (3 + 1), so the 4 brings
    // it to 4 × 0.5 + 2 × 0.5 = 3.
    expect(ema(gap, 3)).toBe(3);
    // The change to 11 is measured from 10, across the gap. One gain of 1 and one loss of 1
    // average 0.5 each, and 100 - 100 / (1 + 1) is 50.
    expect(rsi(barsOf([10, NaN, 11, 10]), 2)).toBe(50);
  });

  it('return null for invalid arguments, and accept a period as text', () => {
    for (const bars of [undefined, null, [], 5 as never]) {
      expect([sma(bars, 3), ema(bars, 3), rsi(bars), atrWilder(bars), vwap(bars)]).toEqual(
        Array(5).fill(null),
      );
    }
    for (const period of [0, -3, 2.5, NaN, undefined as never]) {
      expect([sma(minuteBars, period), ema(minuteBars, period)]).toEqual([null, null]);
    }
    expect(ema(minuteBars, '9' as never)).toBe(ema(minuteBars, 9));
    // Without volume, the average would be 0 / 0, which is NaN and is returned as null.
    expect(vwap(barsOf([1, 2, 3], 0))).toBeNull();
  });

  it('keep the digits of a coin that costs a fraction of a cent', () => {
    const coin = minuteBars.map((bar) => {
      // Brings the prices below 0.1, where four significant digits are kept instead of four
      // decimals.
      const [high, low, close] = [bar.high, bar.low, bar.close].map((price) => price / 1e7);
      return { ...bar, high: high!, low: low!, close: close! };
    });
    for (const figure of [sma, ema, atrWilder, vwap]) {
      const ofShare = figure(minuteBars, 9)!;
      // Four significant digits may be off by 0.05 for a figure in the hundreds, but only by
      // 0.0005 for one between 1 and 10. The precision of 1 or 3 digits allows for just that.
      expect(figure(coin, 9)! * 1e7).toBeCloseTo(ofShare, ofShare > 10 ? 1 : 3);
    }
  });

  it('have an RSI of 100 in a flat market', () => {
    // 15 closes give the 14 changes that the default period needs. The average loss is 0, which
    // returns 100 before the gain is divided by it.
    expect(rsi(barsOf(Array<number>(15).fill(7)))).toBe(100);
  });
});

describe('rounding', () => {
  it.each([
    [2.5, 0, 3],
    [-2.5, 0, -3],
    // Its binary value is below the half.
    [1.005, 2, 1],
    [-0.00001, 4, 0],
    [NaN, 2, null],
    [null, 2, null],
    [1, -1, null],
  ])('%s rounded to %i decimals is %s', (value, decimals, expected) => {
    // `toBe` tells -0 from 0, so the row with -0.00001 also checks that no negative zero comes
    // out.
    expect(roundHalfAway(value, decimals)).toBe(expected);
  });

  it('returns null for a distance from zero or a missing value', () => {
    expect(percentDistance(110, 100)).toBe(10);
    for (const base of [0, null, undefined, NaN]) expect(percentDistance(110, base)).toBeNull();
    // Unlike the distance above, a ratio refuses a negative base as well.
    for (const base of [0, -1, null]) expect(ratio(1, base, 2)).toBeNull();
  });
});

describe('bar shapes', () => {
  it('cross a level only from the other side', () => {
    expect(crossedAbove(10, 11, 10)).toBe(true);
    expect(crossedAbove(10.1, 11, 10)).toBe(false);
    expect(crossedAbove(9, 10, 10)).toBe(false);
    expect(crossedAbove(null, 11, 10)).toBe(false);
    expect(crossedBelow(10, 9, 10)).toBe(true);
    expect(crossedBelow(9.9, 9, 10)).toBe(false);
  });

  it('have a colour, or are a doji if the body is too small', () => {
    const bar = (open: number, close: number) => ({ ...minuteBars[0]!, open, close });
    expect(candleColor(bar(100, 100.05), 0.1)).toBe('doji');
    expect(candleColor(bar(100, 100.05))).toBe('green');
    expect(candleColor(bar(100, 99))).toBe('red');
    expect(candleColor(bar(100, 100))).toBe('doji');
  });

  it('aggregate into longer bars from midnight on', () => {
    // The bar dated 'soon' has no time of day and must be left out without disturbing the others.
    const joined = aggregateBars([...minuteBars, { ...minuteBars[0]!, date: 'soon' }], 1800);
    expect(joined.map(({ date }) => date.slice(11, 16))).toEqual([
      '14:15',
      '14:30',
      '15:00',
      '15:30',
    ]);
    // The bars start at 14:15, so the first half-hour has only 15 of them, and the second runs
    // from index 15 to 44.
    const second = minuteBars.slice(15, 45);
    expect(joined[1]).toEqual({
      date: second[0]!.date,
      open: second[0]!.open,
      high: Math.max(...second.map(({ high }) => high)),
      low: Math.min(...second.map(({ low }) => low)),
      close: second.at(-1)!.close,
      volume: second.reduce((sum, { volume }) => sum + volume, 0),
    });
    expect(aggregateBars(minuteBars, 0)).toEqual([]);
  });
});
