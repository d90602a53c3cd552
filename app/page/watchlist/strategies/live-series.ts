/** Puts live data into the bars that strategies and alerts read. */
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { liveBarLimit, mergeLiveBar, mergeLivePrice } from '../bars/live-bars';
import type { StrategiesState } from '../desk/states';
import type { BarSeries } from '../types';

type Change = (bars: MarketBar[], barSize: string) => MarketBar[];

/** Only bars that are kept already: their history comes from elsewhere. */
function changeKept(
  series: BarSeries,
  symbol: string,
  isMeant: (barSize: string) => boolean,
  change: Change,
): BarSeries {
  const changed = Object.entries(series[symbol] ?? {})
    .filter(([barSize]) => isMeant(barSize))
    .map(([barSize, one]) => [barSize, { ...one, bars: change(one.bars, barSize) }] as const);
  return changed.length === 0
    ? series
    : { ...series, [symbol]: { ...series[symbol], ...Object.fromEntries(changed) } };
}

/** `isSignal` says that the symbol is the one whose one-minute bars are the signal bars. */
export function takeLiveBar(
  { strategyBars, signalBars }: StrategiesState,
  event: LiveBarEvent,
  isSignal: boolean,
): Partial<StrategiesState> {
  const isMeant = (barSize: string) => barSize === event.barSize;
  const change: Change = (bars, barSize) => mergeLiveBar(bars, event).slice(-liveBarLimit(barSize));
  return {
    strategyBars: changeKept(strategyBars, event.symbol, isMeant, change),
    signalBars: isSignal && isMeant('1 min') ? change(signalBars, '1 min') : signalBars,
  };
}

/** For a price that comes without a bar of its own: it moves the bars of every size. */
export function takeLivePrice(
  { strategyBars, signalBars }: StrategiesState,
  { symbol, tick }: LiveTickEvent,
  isSignal: boolean,
): Partial<StrategiesState> {
  const change: Change = (bars, barSize) =>
    mergeLivePrice(bars, { symbol, barSize, tick }).slice(-liveBarLimit(barSize));
  return {
    strategyBars: changeKept(strategyBars, symbol, () => true, change),
    signalBars: isSignal ? change(signalBars, '1 min') : signalBars,
  };
}
