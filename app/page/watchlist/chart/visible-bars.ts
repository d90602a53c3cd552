import type { MarketBar } from '../../../shared/market-bars';
import { toEpochSeconds } from '../../../shared/value-readers';
import type { VisibleChartBar } from '../types';

/** The most bars that an agent receives. */
const MAX_BARS = 160;

/** Without what a provider adds. */
export function toVisibleBar(bar: MarketBar): VisibleChartBar {
  const { date, open, high, low, close, volume } = bar;
  return { date, open, high, low, close, volume };
}

/** Returns the newest bars in the visible range, which is in seconds since 1970. */
export function pickVisibleBars(
  bars: readonly MarketBar[],
  view: { from: number; to: number } | null,
): VisibleChartBar[] {
  if (!view) return [];
  const isVisible = ({ date }: MarketBar) => {
    const time = toEpochSeconds(date);
    return time >= view.from && time <= view.to;
  };
  return bars.filter(isVisible).slice(-MAX_BARS).map(toVisibleBar);
}
