import { expect, test } from 'vitest';
import { addDays } from '../../../shared/calendar-dates';
import type { MarketBar } from '../../../shared/market-bars';
import { etToInstant } from '../../../shared/market-time';
import { computeStockPulse } from './stock-pulse';

/** One-minute bars that each move by `step`, with a range of twice `half`. */
function move(count: number, step: number, { volume = 10, half = 0.05 } = {}): MarketBar[] {
  return Array.from({ length: count }, (_, index) => {
    const close = 100 + index * step;
    const date = new Date(Date.UTC(2026, 2, 2, 15, index)).toISOString();
    return { date, open: close, high: close + half, low: close - half, close, volume };
  });
}

test.each([
  [
    'a long rise',
    computeStockPulse(move(60, 0.1), null, 3),
    5,
    'Bullish',
    'Strong Uptrend holding above VWAP with strong momentum and medium risk. RSI 100.',
  ],
  [
    'a long fall with wide bars',
    computeStockPulse(move(60, -0.1, { half: 1 }), null, -0.4),
    0,
    'Bearish',
    'Strong Downtrend trading below VWAP with weak momentum and high risk. RSI 0.',
  ],
  [
    'a few minutes',
    computeStockPulse(move(8, 0.1), 100, null),
    1.5,
    'Bearish',
    'Below VWAP trading below VWAP with neutral momentum and medium risk.',
  ],
  [
    'no volume',
    computeStockPulse(move(8, 0, { volume: 0 }), null, 1.2),
    2.8,
    'Neutral',
    'Sideways with no VWAP reference yet with neutral momentum and low risk.',
  ],
])('rates %s', (_case, pulse, biasStars, bias, summary) => {
  expect(pulse).toMatchObject({ biasStars, summary });
  expect(pulse?.bias[0]).toBe(bias);
});

/** Two sessions of one-minute closes with steady noise, as bars of `minutes`. */
function sessions(minutes: number, stepPercent: number): MarketBar[] {
  let price = 100;
  let seed = 1;
  return ['2026-03-02', '2026-03-03'].flatMap((day) =>
    Array.from({ length: 390 / minutes }, (_, index) => {
      const prices = Array.from({ length: minutes }, () => {
        seed = (seed * 48_271) % 2_147_483_647;
        return (price *= 1 + (seed % 2 ? stepPercent : -stepPercent) / 100);
      });
      const date = new Date(Date.parse(`${day}T14:30:00Z`) + index * minutes * 60_000);
      const [high, low] = [Math.max(...prices), Math.min(...prices)];
      return { date: date.toISOString(), open: prices[0]!, high, low, close: price, volume: 1 };
    }),
  );
}

test.each([
  [0.05, 'Low'],
  [0.09, 'Medium'],
  [0.25, 'High'],
])('rates the risk of moves of %f%% a minute as %s in every bar size', (step, risk) => {
  const rated = [1, 5, 30].map((size) => computeStockPulse(sessions(size, step), null, null));
  expect(rated.map((pulse) => pulse?.risk[0])).toEqual([risk, risk, risk]);
});

test("rates weekly bars by a day's moves, also when the clocks go forward", () => {
  const bars = Array.from({ length: 20 }, (_, index) => {
    const date = new Date(etToInstant(addDays('2026-01-05', 7 * index))!).toISOString();
    return { date, open: 100, high: 103.5, low: 96.5, close: 100, volume: 1 };
  });
  expect(computeStockPulse(bars, null, null)?.risk[0]).toBe('Medium');
});

test('returns null with too few bars, or without a price', () => {
  expect(computeStockPulse(move(4, 1), null, null)).toBeNull();
  expect(computeStockPulse(move(60, 1), 0, null)).toBeNull();
});
