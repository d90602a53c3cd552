import { useEffect } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { idleStatusOf, isFeedLive, newChart } from '../desk/states';
import { followDay } from './follow-day';
import { keepDay } from './keep-day';

/** Loads the selected symbol's day in the chosen bar size, and lets it go on live. */
export function useChartBars(desk: Desk): void {
  const { chart, connection, list } = desk;
  const symbol = useStore(list, (state) => state.selectedSymbol);
  const barSize = useStore(chart, (state) => state.barSize);
  /** The server may have had only another one. */
  const servedBarSize = useStore(chart, ({ shown }) => shown?.barSize ?? barSize);
  const socket = useStore(connection, (state) => state.socket);
  const isLive = useStore(connection, isFeedLive);
  const idleStatus = useStore(connection, idleStatusOf);

  useEffect(() => {
    if (symbol && isLive) return keepDay(desk, symbol, barSize);
    chart.set({ isLoading: false, liveStatus: symbol ? idleStatus : 'idle' });
  }, [desk, chart, symbol, barSize, isLive, idleStatus]);

  useEffect(() => {
    // What an analysis has marked means nothing to another symbol.
    chart.set({ annotations: newChart.annotations });
    if (!symbol) chart.set({ bars: newChart.bars, shown: null });
  }, [chart, symbol]);

  useEffect(() => {
    if (!symbol || !socket || !isLive) return;
    return followDay(desk, socket, { symbol, barSize: servedBarSize });
  }, [desk, socket, symbol, servedBarSize, isLive]);
}
