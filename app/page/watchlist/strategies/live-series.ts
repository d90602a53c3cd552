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

/** `isSignal`: whether the signal bars are the one-minute bars of this symbol. */
export function applyLiveBar(
  { strategyBars, signalBars }: StrategiesState,
  event: LiveBarEvent,
  isSignal: boolean,
): Partial<StrategiesState> {
  const isAffected = (barSize: string) => barSize === event.barSize;
  const change: Change = (bars, barSize) => mergeLiveBar(bars, event).slice(-liveBarLimit(barSize));
  return {
    strategyBars: changeExisting(strategyBars, event.symbol, isAffected, change),
    signalBars: isSignal && isAffected('1 min') ? change(signalBars, '1 min') : signalBars,
  };
}

/** For a price that belongs to no bar: it updates the bars of every size. */
export function applyLivePrice(
  { strategyBars, signalBars }: StrategiesState,
  { symbol, tick }: LiveTickEvent,
  isSignal: boolean,
): Partial<StrategiesState> {
  const change: Change = (bars, barSize) =>
    mergeLivePrice(bars, { symbol, barSize, tick }).slice(-liveBarLimit(barSize));
  return {
    strategyBars: changeExisting(strategyBars, symbol, () => true, change),
    signalBars: isSignal ? change(signalBars, '1 min') : signalBars,
  };
}
