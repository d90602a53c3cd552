import { useEffect } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { fetchRegularCloseSummary, previousCloseOf } from '../quotes/regular-close';
import { compareWith } from './comparison';
import { useDay } from './use-day';

/** Keeps the day of the compared symbol, and the close before it. */
export function useComparisonBars(desk: Desk): void {
  const { comparison, list } = desk;
  const symbol = useStore(comparison, (state) => state.symbol);
  const date = useStore(comparison, (state) => state.date);
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  useDay(desk, comparison, symbol);

  useEffect(() => {
    // Also drops the note that a symbol can't be compared with itself.
    if (!symbol || symbol === selectedSymbol) compareWith(desk, null);
  }, [desk, symbol, selectedSymbol]);

  useEffect(() => {
    if (!symbol || !date) return;
    let isOver = false;
    comparison.set({ previousClose: null });
    void fetchRegularCloseSummary(symbol).then((summary) => {
      if (!isOver && summary) comparison.set({ previousClose: previousCloseOf(symbol, summary) });
    });
    return () => {
      isOver = true;
    };
  }, [comparison, symbol, date]);
}
