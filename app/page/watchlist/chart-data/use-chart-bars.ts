import { useEffect } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { idleStatusOf, initialChart, isFeedLive } from '../desk/states';
import { useDay } from './use-day';

/** Keeps the selected symbol's day on the chart. */
export function useChartBars(desk: Desk): void {
  const { chart, connection, list } = desk;
  const symbol = useStore(list, (state) => state.selectedSymbol);
  const isLive = useStore(connection, isFeedLive);
  const idleStatus = useStore(connection, idleStatusOf);
  useDay(desk, chart, symbol);

  useEffect(() => {
    if (symbol && isLive) return;
    chart.set({ isLoading: false, liveStatus: symbol ? idleStatus : 'idle' });
  }, [chart, symbol, isLive, idleStatus]);

  useEffect(() => {
    // The annotations of an analysis don't apply to another symbol.
    chart.set({ annotations: initialChart.annotations });
    if (!symbol) chart.set({ bars: initialChart.bars, shown: null });
  }, [chart, symbol]);
}
