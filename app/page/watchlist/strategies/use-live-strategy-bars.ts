import { useEffect } from 'react';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import { etDateOf } from '../../../shared/market-time';
import { listen } from '../../foundation/live';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { currentTradingDate, isMarketAsleep } from '../market-day';
import { takeLiveBar, takeLivePrice } from './live-series';

/** Follows the live bars of strategies and alerts, also while nobody looks. */
export function useLiveStrategyBars(desk: Desk): void {
  const { strategies, connection, list, chart, subscriptions } = desk;
  const socket = useStore(connection, (state) => state.socket);
  const pairs = useStore(strategies, (state) => state.strategyPairs);

  useEffect(() => subscriptions.follow(pairs), [subscriptions, pairs]);

  useEffect(() => {
    if (!socket) return;
    /** A session that stands still takes no prices of the night. */
    const isSignal = (symbol: string) =>
      symbol === list.get().selectedSymbol && !(chart.get().isFrozen && isMarketAsleep(symbol));
    const takeBar = (event: LiveBarEvent) =>
      strategies.set((state) => takeLiveBar(state, event, isSignal(event.symbol)));
    const takeTick = (event: LiveTickEvent) => {
      // A tick that is part of a bar comes with the bar too, and a first one may be of another day.
      const isOfToday = etDateOf(event.tick.date) === currentTradingDate(event.symbol);
      if (event.aggregateBar || !isOfToday) return;
      strategies.set((state) => takeLivePrice(state, event, isSignal(event.symbol)));
    };
    return listen(socket, { 'live-bar': takeBar, 'live-tick': takeTick });
  }, [strategies, list, chart, socket]);
}
