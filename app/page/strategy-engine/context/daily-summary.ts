import type { MarketBar } from '../../../shared/market-bars';
import type { DailyIndicatorSummary } from '../../../shared/strategy-context';
import { atrWilder, ema, highest, lowest, rateOfChange, rsi, sma } from '../indicators/indicators';
import { percentDistance } from '../indicators/rounding';

const TRADING_DAYS_A_YEAR = 252;

/** Distances are measured from the price, or from the last close if there is none. */
export function dailyIndicatorSummary(
  bars: MarketBar[],
  price: number | null,
): DailyIndicatorSummary | null {
  if (bars.length === 0) return null;
  const lastYear = bars.slice(-TRADING_DAYS_A_YEAR);
  const high52w = highest(lastYear, 'high');
  const low52w = lowest(lastYear, 'low');
  const lastClose = bars.findLast(({ close }) => Number.isFinite(close))?.close ?? null;
  const reference = price ?? lastClose;
  return {
    barsAvailable: bars.length,
    lastClose,
    sma20: sma(bars, 20),
    sma50: sma(bars, 50),
    sma200: sma(bars, 200),
    ema20: ema(bars, 20),
    ema50: ema(bars, 50),
    rsi14: rsi(bars),
    atr14: atrWilder(bars),
    high52w,
    low52w,
    distanceTo52wHighPct: percentDistance(reference, high52w),
    distanceTo52wLowPct: percentDistance(reference, low52w),
    roc20Pct: rateOfChange(bars, 20),
  };
}
