/** Merges live data into the bars that strategies and alerts read. */
import type { LiveBarEvent, LiveBarsRequest, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { liveBarLimit, mergeLiveBar, mergeLivePrice } from '../bars/live-bars';
import type { StrategiesState } from '../desk/states';
import type { BarSeries } from '../types';
import { changeSeries } from './strategy-series';

function changeBars(
  series: BarSeries,
  pair: LiveBarsRequest,
  change: (bars: MarketBar[]) => MarketBar[],
): BarSeries {
  const bars = change(series[pair.symbol]?.[pair.barSize]?.bars ?? []);
  return changeSeries(series, pair, {
    isInterrupted: false,
    bars: bars.slice(-liveBarLimit(pair.barSize)),
  });
}

export const applyLiveBar = ({ strategyBars }: StrategiesState, event: LiveBarEvent) => ({
  strategyBars: changeBars(strategyBars, event, (bars) => mergeLiveBar(bars, event)),
});

/** For a price that belongs to no bar: it updates the bars of every size. */
export function applyLivePrice({ strategyBars }: StrategiesState, { symbol, tick }: LiveTickEvent) {
  const update = (series: BarSeries, barSize: string) =>
    changeBars(series, { symbol, barSize }, (bars) =>
      mergeLivePrice(bars, { symbol, barSize, tick }),
    );
  return { strategyBars: Object.keys(strategyBars[symbol] ?? {}).reduce(update, strategyBars) };
}
