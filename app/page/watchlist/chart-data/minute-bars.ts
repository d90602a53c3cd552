import type { MarketBar } from '../../../shared/market-bars';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';

const noBars: MarketBar[] = [];

/**
 * Returns the selected symbol's one-minute bars, whatever bar size the chart shows: its own, or those that
 * are streamed for strategies and panels.
 */
export function getMinuteBars({ list, chart, connection, strategies }: Desk): MarketBar[] {
  const { selectedSymbol } = list.get();
  const { shown, bars, isLoading } = chart.get();
  const isOnChart = isFeedLive(connection.get()) && shown?.barSize === '1 min';
  if (!isOnChart)
    return strategies.get().strategyBars[selectedSymbol ?? '']?.['1 min']?.bars ?? noBars;
  // Bars from before a lost connection would pass for new ones.
  return shown.symbol === selectedSymbol && !isLoading ? bars : noBars;
}
