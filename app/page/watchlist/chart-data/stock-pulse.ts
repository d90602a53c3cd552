import { clamp } from '../../../shared/clamp';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf } from '../../../shared/market-time';
import { isFigure } from '../../foundation/format';
import { atrWilder, ema, realizedVolatilityPct, rsi, vwap } from '../../strategy-engine';

type Reading<Label extends string> = readonly [
  label: Label,
  tone: 'positive' | 'neutral' | 'caution' | 'negative',
];
type Trend = Reading<
  | 'Strong Uptrend'
  | 'Above VWAP'
  | 'Uptrend'
  | 'Sideways'
  | 'Downtrend'
  | 'Below VWAP'
  | 'Strong Downtrend'
>;
type Momentum = Reading<'Strong' | 'Building' | 'Neutral' | 'Fading' | 'Weak'>;
type Risk = Reading<'High' | 'Medium' | 'Low' | '—'>;
type Bias = Reading<'Bullish' | 'Lean Bullish' | 'Neutral' | 'Lean Bearish' | 'Bearish'>;

/** An assessment of a symbol, computed from its bars alone. */
export interface StockPulse {
  /** 0 to 5 with one decimal; 2.5 is neutral. */
  biasStars: number;
  bias: Bias;
  trend: Trend;
  momentum: Momentum;
  risk: Risk;
  /** In English. */
  summary: string;
}

const MIN_BARS = 5;
const DAY_MS = 86_400_000;
const REGULAR_SESSION_MS = 6.5 * 3_600_000;

/** Usual moves within a day. Large steady companies stay below the first. */
const MEDIUM_RISK_PERCENT = 2.5;
const HIGH_RISK_PERCENT = 5;

/** 1 if the short averages are above the long ones, -1 if below. */
function readStack(bars: readonly MarketBar[]): number {
  const [fast, middle, slow] = [9, 20, 50].map((period) => ema(bars, period));
  if (fast == null || middle == null) return 0;
  if (fast > middle && (slow == null || middle > slow)) return 1;
  return fast < middle && (slow == null || middle < slow) ? -1 : 0;
}

function readTrend(stack: number, price: number, average: number | null): Trend {
  if (average === null) {
    if (stack === 0) return ['Sideways', 'neutral'];
    return stack > 0 ? ['Uptrend', 'positive'] : ['Downtrend', 'negative'];
  }
  if (price >= average) return [stack > 0 ? 'Strong Uptrend' : 'Above VWAP', 'positive'];
  return [stack < 0 ? 'Strong Downtrend' : 'Below VWAP', 'negative'];
}

function readMomentum(strength: number | null): Momentum {
  if (strength === null) return ['Neutral', 'neutral'];
  if (strength >= 60) return ['Strong', 'positive'];
  if (strength >= 53) return ['Building', 'positive'];
  if (strength <= 40) return ['Weak', 'negative'];
  return strength <= 47 ? ['Fading', 'caution'] : ['Neutral', 'neutral'];
}

/** How many bars of this size a trading day has, or the part of a bar that is a day. */
function countBarsPerDay(bars: readonly MarketBar[]): number {
  const times = bars.map(({ date }) => Date.parse(date));
  const gaps = times.slice(1).map((time, index) => time - times[index]!);
  const barMs = Math.min(...gaps.filter((gap) => gap > 0));
  // The week in which the clocks go forward is an hour short.
  if (barMs > 6 * DAY_MS) return 1 / 5;
  if (barMs >= DAY_MS) return 1;
  // Bars outside regular hours, or of a crypto pair, make the day longer.
  const counts = new Map<string | null, number>();
  for (const { date } of bars) {
    const day = etDateOf(date);
    counts.set(day, (counts.get(day) ?? 0) + 1);
  }
  return Math.max(REGULAR_SESSION_MS / barMs, ...counts.values());
}

/**
 * By the moves of a day, so that every bar size gives the same answer: moves grow with the square
 * root of time.
 */
function readRisk(bars: readonly MarketBar[], price: number): Risk {
  const range = atrWilder(bars, bars.length - 1);
  const volatility = realizedVolatilityPct(bars);
  if (range === null && volatility === null) return ['—', 'neutral'];
  const barMove = Math.max(((range ?? 0) / price) * 100, 2 * (volatility ?? 0));
  const dayMove = barMove * Math.sqrt(countBarsPerDay(bars));
  if (dayMove >= HIGH_RISK_PERCENT) return ['High', 'negative'];
  return dayMove < MEDIUM_RISK_PERCENT ? ['Low', 'positive'] : ['Medium', 'caution'];
}

const weights: Partial<Record<(Trend | Momentum)[0], number>> = {
  'Strong Uptrend': 1.5,
  'Above VWAP': 1,
  Uptrend: 1,
  Downtrend: -1,
  'Below VWAP': -1,
  'Strong Downtrend': -1.5,
  Strong: 1,
  Building: 0.5,
  Fading: -0.5,
  Weak: -1,
};

function readBias(stars: number): Bias {
  if (stars >= 4) return ['Bullish', 'positive'];
  if (stars >= 3) return ['Lean Bullish', 'positive'];
  if (stars <= 1.5) return ['Bearish', 'negative'];
  return stars <= 2 ? ['Lean Bearish', 'caution'] : ['Neutral', 'neutral'];
}

/** Null with too few bars, or without a price. */
export function computeStockPulse(
  bars: readonly MarketBar[],
  lastPrice: number | null,
  changePercent: number | null,
): StockPulse | null {
  const price = lastPrice ?? bars.at(-1)?.close;
  if (bars.length < MIN_BARS || !isFigure(price) || price <= 0) return null;
  const average = vwap(bars);
  const strength = rsi(bars);
  const trend = readTrend(readStack(bars), price, average);
  const momentum = readMomentum(strength);
  const risk = readRisk(bars, price);

  const day = isFigure(changePercent) ? clamp(changePercent / 4, -0.5, 0.5) : 0;
  const score = 2.5 + (weights[trend[0]] ?? 0) + (weights[momentum[0]] ?? 0) + day;
  const biasStars = clamp(Math.round(score * 10) / 10, 0, 5);

  const side = price >= (average ?? 0) ? 'holding above VWAP' : 'trading below VWAP';
  const place = average === null ? 'with no VWAP reference yet' : side;
  const words = `${momentum[0].toLowerCase()} momentum and ${risk[0].toLowerCase()} risk.`;
  const ending = strength === null ? '' : ` RSI ${Math.round(strength)}.`;
  return {
    biasStars,
    bias: readBias(biasStars),
    trend,
    momentum,
    risk,
    summary: `${trend[0]} ${place} with ${words}${ending}`,
  };
}
