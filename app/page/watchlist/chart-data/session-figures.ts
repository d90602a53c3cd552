import type { MarketBar } from '../../../shared/market-bars';
import { etMinutesOfDay } from '../../../shared/market-time';
import { isCryptoPair, isSameSymbol } from '../../../shared/symbols';
import { sessionMinutes } from '../../../shared/trading-calendar';
import type { ChartState } from '../desk/states';

const noBars: readonly MarketBar[] = [];

/**
 * Returns the chart's bars if they are the symbol's whole day. Without its history, the live bars
 * are only the last minutes.
 */
export function dayBarsOf({ shown, bars, problem }: ChartState, symbol: string) {
  return shown && !problem && isSameSymbol(shown.symbol, symbol) ? bars : noBars;
}

/** Null if nothing was traded. */
export function sumVolume(bars: readonly MarketBar[]): number | null {
  return bars.reduce((sum, bar) => sum + Math.max(0, bar.volume), 0) || null;
}

function isInRegularSession({ date }: MarketBar): boolean {
  const minutes = etMinutesOfDay(date) ?? -1;
  return minutes >= sessionMinutes.regularOpen && minutes < sessionMinutes.regularClose;
}

/**
 * Returns the day's open, high and low. The open is the regular session's once that has begun; a
 * crypto pair has none.
 */
export function readSessionPrices(symbol: string, bars: readonly MarketBar[]) {
  const opening = (isCryptoPair(symbol) ? undefined : bars.find(isInRegularSession)) ?? bars[0];
  if (!opening) return null;
  return {
    open: opening.open,
    high: Math.max(...bars.map((bar) => bar.high)),
    low: Math.min(...bars.map((bar) => bar.low)),
  };
}
