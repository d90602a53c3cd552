import { useEffect } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { idleStatusOf, isFeedLive, initialChart } from '../desk/states';
import { followDay } from './follow-day';
import { keepDay } from './keep-day';

/** Loads the selected symbol's day in the chosen bar size, and keeps it up to date. */
export function useChartBars(desk: Desk): void {
  const { chart, connection, list } = desk;
  const symbol = useStore(list, (state) => state.selectedSymbol);
  const barSize = useStore(chart, (state) => state.barSize);
  /** Differs from the chosen one if the server had no such bars. */
  const servedBarSize = useStore(chart, ({ shown }) => shown?.barSize ?? barSize);
  const socket = useStore(connection, (state) => state.socket);
  const isLive = useStore(connection, isFeedLive);
  const idleStatus = useStore(connection, idleStatusOf);

  useEffect(() => {
    if (symbol && isLive) return keepDay(desk, symbol, barSize);
    chart.set({ isLoading: false, liveStatus: symbol ? idleStatus : 'idle' });
  }, [desk, chart, symbol, barSize, isLive, idleStatus]);

  useEffect(() => {
    // The annotations of an analysis don't apply to another symbol.
    chart.set({ annotations: initialChart.annotations });
    if (!symbol) chart.set({ bars: initialChart.bars, shown: null });
  }, [chart, symbol]);

  useEffect(() => {
    if (!symbol || !socket || !isLive) return;
    return followDay(desk, socket, { symbol, barSize: servedBarSize });
  }, [desk, socket, symbol, servedBarSize, isLive]);
}
