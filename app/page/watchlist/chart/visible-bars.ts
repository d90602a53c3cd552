import type { MarketBar } from '../../../shared/market-bars';
import { toEpochSeconds } from '../../../shared/value-readers';
import type { VisibleChartBar } from '../types';

/** As many as an agent gets to read. */
const MAX_BARS = 160;

/** The newest bars within what the chart shows; its ends in seconds since 1970. */
export function pickVisibleBars(
  bars: readonly MarketBar[],
  view: { from: number; to: number } | null,
): VisibleChartBar[] {
  if (!view) return [];
  const isVisible = ({ date }: MarketBar) => {
    const time = toEpochSeconds(date);
    return time >= view.from && time <= view.to;
  };
  return bars
    .filter(isVisible)
    .slice(-MAX_BARS)
    .map(({ date, open, high, low, close, volume }) => ({ date, open, high, low, close, volume }));
}
