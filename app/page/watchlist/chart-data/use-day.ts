import { useEffect } from 'react';
import { useStore, type Store } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { isFeedLive, type DayState } from '../desk/states';
import { followDay } from './follow-day';
import { keepDay } from './keep-day';

/** Loads a symbol's day in the chosen bar size, and keeps it up to date. */
export function useDay(desk: Desk, kept: Store<DayState>, symbol: string | null): void {
  const barSize = useStore(desk.chart, (state) => state.barSize);
  /** Differs from the chosen one if the server had no such bars. */
  const servedBarSize = useStore(kept, ({ shown }) => shown?.barSize ?? barSize);
  const socket = useStore(desk.connection, (state) => state.socket);
  const isLive = useStore(desk.connection, isFeedLive);

  useEffect(() => {
    if (symbol && isLive) return keepDay(desk, kept, { symbol, barSize });
  }, [desk, kept, symbol, barSize, isLive]);

  useEffect(() => {
    if (!symbol || !socket || !isLive) return;
    return followDay(desk, kept, socket, { symbol, barSize: servedBarSize });
  }, [desk, kept, socket, symbol, servedBarSize, isLive]);
}
