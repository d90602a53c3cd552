/** Merges live data into the bars that strategies and alerts read. */
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { liveBarLimit, mergeLiveBar, mergeLivePrice } from '../bars/live-bars';
import type { StrategiesState } from '../desk/states';
import type { BarSeries } from '../types';

type Change = (bars: MarketBar[], barSize: string) => MarketBar[];

/** Changes existing series only, since their history is loaded elsewhere. */
function changeExisting(
  series: BarSeries,
  symbol: string,
  isAffected: (barSize: string) => boolean,
  change: Change,
): BarSeries {
  const changed = Object.entries(series[symbol] ?? {})
    .filter(([barSize]) => isAffected(barSize))
    .map(
      ([barSize, one]) =>
        [barSize, { ...one, isInterrupted: false, bars: change(one.bars, barSize) }] as const,
    );
  return changed.length === 0
    ? series
    : { ...series, [symbol]: { ...series[symbol], ...Object.fromEntries(changed) } };
}

export function applyLiveBar({ strategyBars }: StrategiesState, event: LiveBarEvent) {
  const isAffected = (barSize: string) => barSize === event.barSize;
  const change: Change = (bars, barSize) => mergeLiveBar(bars, event).slice(-liveBarLimit(barSize));
  return { strategyBars: changeExisting(strategyBars, event.symbol, isAffected, change) };
}

/** For a price that belongs to no bar: it updates the bars of every size. */
export function applyLivePrice({ strategyBars }: StrategiesState, { symbol, tick }: LiveTickEvent) {
  const change: Change = (bars, barSize) =>
    mergeLivePrice(bars, { symbol, barSize, tick }).slice(-liveBarLimit(barSize));
  return { strategyBars: changeExisting(strategyBars, symbol, () => true, change) };
}
