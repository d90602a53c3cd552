import { useEffect } from 'react';
import { errorMessage } from '../../../shared/errors';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { listen } from '../../foundation/live';
import { useStore } from '../../foundation/store';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { mergeLiveBar, mergeLivePrice } from '../bars/live-bars';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import { isMarketClosed } from '../market-day';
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
    if (symbol && symbol === selectedSymbol) compareWith(desk, null);
  }, [desk, symbol, selectedSymbol]);

  useEffect(() => {
    if (!symbol || !isLive) return;
    let isOver = false;
    comparison.set({ bars: [], isLoading: true, error: null });
    fetchTradingDay(symbol, { barSize, forceRefresh: true, priority: 'interactive' }).then(
      ({ bars }) => {
        if (!isOver) comparison.set({ bars, isLoading: false });
      },
      (error: unknown) => {
        const fallback = `Unable to load ${symbol} comparison data`;
        if (!isOver) comparison.set({ isLoading: false, error: errorMessage(error, fallback) });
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
