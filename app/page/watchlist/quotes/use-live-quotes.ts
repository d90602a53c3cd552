import { useEffect } from 'react';
import type { LiveBarEvent, LiveBarStatusEvent, LiveTickEvent } from '../../../shared/live-bars';
import { listen } from '../../foundation/live';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { idleStatusOf, isFeedLive, toLiveStatus } from '../desk/states';
import { changeItem, changeItems } from '../list/list-changes';
import type { LiveStatus } from '../types';
import { readLiveBar, readLiveTick, ROW_BAR_SIZE } from './live-updates';
import { createQuoteQueue } from './quote-queue';

/** Applies live prices to the rows, and shows the status of each stream. */
export function useLiveQuotes(desk: Desk): void {
  const { list, connection, subscriptions } = desk;
  const symbols = useStore(list, (state) => state.symbols);
  const socket = useStore(connection, (state) => state.socket);
  const isLive = useStore(connection, isFeedLive);
  const idleStatus = useStore(connection, idleStatusOf);

  // While the feed is down or paused, the rows show that.
  useEffect(() => {
    if (isLive) return;
    changeItems(list, (item) =>
      item.status === idleStatus ? item : { ...item, status: idleStatus },
    );
  }, [list, isLive, idleStatus, symbols]);

  useEffect(() => {
    if (!isLive) return;
    const setStatus = (symbol: string, status: LiveStatus, problem?: string) =>
      changeItem(list, symbol, (item) =>
        item.status === status && item.problem === problem ? item : { ...item, status, problem },
      );
    // Subscribing to a symbol that already streams gets no reply.
    for (const { symbol, status } of list.get().items.values()) {
      if (status === 'idle') setStatus(symbol, 'connecting');
    }
    return subscriptions.follow(
      symbols.map((symbol) => ({ symbol, barSize: ROW_BAR_SIZE })),
      ({ symbol }, reply) =>
        reply.success ? setStatus(symbol, 'connecting') : setStatus(symbol, 'error', reply.error),
    );
  }, [list, subscriptions, symbols, isLive]);

  useEffect(() => {
    if (!isLive || !socket) return;
    const queue = createQuoteQueue(desk);
    const onBar = (event: LiveBarEvent) => queue.add(readLiveBar(event));
    const onTick = (event: LiveTickEvent) => queue.add(readLiveTick(event));
    const onStatus = ({ symbol, status, ...source }: LiveBarStatusEvent) => {
      // A price from before an outage would seem to end it.
      queue.flush();
      changeItem(list, symbol, (item) => ({
        ...item,
        status: toLiveStatus(status),
        problem: source.error,
        marketDataProvider: source.provider ?? item.marketDataProvider,
        marketDataMode: source.dataMode ?? item.marketDataMode,
        marketDataDelay: source.dataDelay ?? item.marketDataDelay,
      }));
    };
    const stop = listen(socket, {
      'live-bar': onBar,
      'live-tick': onTick,
      'live-bar-status': onStatus,
    });
    return () => {
      stop();
      queue.stop();
    };
  }, [desk, list, socket, isLive]);
}
