import { useEffect } from 'react';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import { etDateOf } from '../../../shared/market-time';
import { listen } from '../../foundation/live';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { currentTradingDate } from '../market-day';
import { applyLiveBar, applyLivePrice } from './live-series';
import { changeSeries } from './strategy-series';

/** Streams the bars of strategies and alerts, also while the user is idle. */
export function useLiveStrategyBars(desk: Desk): void {
  const { strategies, connection, subscriptions } = desk;
  const socket = useStore(connection, (state) => state.socket);
  const pairs = useStore(strategies, (state) => state.strategyPairs);

  useEffect(
    () =>
      subscriptions.follow(pairs, (pair, { success }) => {
        if (success) return;
        strategies.set(({ strategyBars }) => ({
          strategyBars: changeSeries(strategyBars, pair, { isInterrupted: true }),
        }));
      }),
    [strategies, subscriptions, pairs],
  );

  useEffect(() => {
    if (!socket) return;
    /**
     * A provider's first tick may be from another day. And a day's last bar is finished only with the
     * first trade of the next day, when the history has it, perhaps rescaled after a split.
     */
    const isOfToday = (symbol: string, { date }: { date: string }) =>
      etDateOf(date) === currentTradingDate(symbol);
    const onBar = (event: LiveBarEvent) => {
      if (!isOfToday(event.symbol, event.bar)) return;
      strategies.set((state) => applyLiveBar(state, event));
    };
    const onTick = (event: LiveTickEvent) => {
      // A tick with `aggregateBar` also arrives as a bar.
      if (event.aggregateBar || !isOfToday(event.symbol, event.tick)) return;
      strategies.set((state) => applyLivePrice(state, event));
    };
    return listen(socket, { 'live-bar': onBar, 'live-tick': onTick });
  }, [strategies, socket]);
}
