import { useEffect } from 'react';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { isCryptoPair } from '../../../shared/symbols';
import { listen } from '../../foundation/live';
import { useStore } from '../../foundation/store';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { mergeLiveBar, mergeLivePrice } from '../bars/live-bars';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import { isMarketClosed } from '../market-day';
import { fetchRegularCloseSummary, previousCloseOf } from '../quotes/regular-close';
import { chartProblemOf } from './chart-problem';
import { compareWith } from './comparison';

/** Loads the day of the compared symbol, and keeps it up to date. */
export function useComparisonBars(desk: Desk): void {
  const { comparison, chart, connection, list, subscriptions } = desk;
  const symbol = useStore(comparison, (state) => state.symbol);
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  const barSize = useStore(chart, (state) => state.barSize);
  /** Reloads the comparison when a chart left open overnight changes to the next day. */
  const date = useStore(chart, (state) => state.date);
  const socket = useStore(connection, (state) => state.socket);
  const isLive = useStore(connection, isFeedLive);

  useEffect(() => {
    // Also drops the note that a symbol can't be compared with itself.
    if (!symbol || symbol === selectedSymbol) compareWith(desk, null);
  }, [desk, symbol, selectedSymbol]);

  useEffect(() => {
    if (!symbol || !isLive) return;
    let isOver = false;
    comparison.set({ bars: [], previousClose: null, isLoading: true, problem: null });
    void fetchRegularCloseSummary(symbol).then((summary) => {
      if (!isOver && summary) comparison.set({ previousClose: previousCloseOf(symbol, summary) });
    });
    fetchTradingDay(symbol, { barSize, forceRefresh: true, priority: 'interactive' }).then(
      ({ bars }) => {
        if (isOver) return;
        comparison.set({ bars, isLoading: false });
        // A pair has no close: its day begins where the last one ended.
        if (isCryptoPair(symbol)) comparison.set({ previousClose: bars[0]?.open ?? null });
      },
      (error: unknown) => {
        if (!isOver) comparison.set({ isLoading: false, problem: chartProblemOf(error) });
      },
    );
    return () => {
      isOver = true;
    };
  }, [comparison, symbol, barSize, date, isLive]);

  useEffect(() => {
    if (!symbol || !socket || !isLive) return;
    const change = (
      event: LiveBarEvent | LiveTickEvent,
      merge: (bars: MarketBar[]) => MarketBar[],
    ) => {
      if (event.symbol !== symbol || event.barSize !== barSize) return;
      comparison.set(({ bars }) => ({ bars: merge(bars) }));
    };
    const onBar = (event: LiveBarEvent) => change(event, (bars) => mergeLiveBar(bars, event));
    const onTick = (event: LiveTickEvent) => {
      // A tick with `aggregateBar` also arrives as a bar. At night, other ticks repeat the last
      // price.
      if (event.aggregateBar || isMarketClosed(symbol)) return;
      change(event, (bars) => mergeLivePrice(bars, event));
    };
    const unfollow = subscriptions.follow([{ symbol, barSize }]);
    const stop = listen(socket, { 'live-bar': onBar, 'live-tick': onTick });
    return () => {
      unfollow();
      stop();
    };
  }, [comparison, subscriptions, socket, symbol, barSize, isLive]);
}
