import { expect, test } from 'vitest';
import type { MarketBar } from '../../../shared/market-bars';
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
    'Strong Uptrend holding above VWAP with strong momentum and low risk. RSI 100.',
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
    'Below VWAP trading below VWAP with neutral momentum and low risk.',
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

test('returns null with too few bars, or without a price', () => {
  expect(computeStockPulse(move(4, 1), null, null)).toBeNull();
  expect(computeStockPulse(move(60, 1), 0, null)).toBeNull();
});
