/*
 * Feeds live prices and previous closes of the held symbols into the broker store. One effect
 * subscribes to the symbols and listens on the socket, where bars and ticks pass through the same
 * checks before they are stored. Another effect only cleans up, when the feed or the day changes.
 * Both maps are keyed by canonical symbol, while the subscription uses the symbols as the
 * positions spell them, in upper case.
 */
import { useEffect } from 'react';
import type { LiveBarEvent, LiveBarStatusEvent, LiveTickEvent } from '../../../shared/live-bars';
import { etDateOf } from '../../../shared/market-time';
import { canonicalSymbol } from '../../../shared/symbols';
import { isFigure, type Figure } from '../../foundation/format';
import { listen } from '../../foundation/live';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { initialBroker, isFeedLive } from '../desk/states';
import { currentTradingDate } from '../market-day';

/**
 * Streams the prices of all positions, including those that aren't on the watchlist. They end with the
 * stream and the day: the broker's own prices are newer then.
 */
export function useLivePositionPrices({ broker, chart, connection, subscriptions }: Desk): void {
  const socket = useStore(connection, (state) => state.socket);
  const isLive = useStore(connection, isFeedLive);
  // A string compares by value, so a new account object with the same positions in the same order
  // doesn't restart the subscription below. Without an account or a fitting position the key is
  // falsy, and nothing is followed.
  const symbolKey = useStore(broker, ({ account }) =>
    account?.positions
      .filter(({ instrument }) => !instrument)
      .map(({ symbol }) => symbol.trim().toUpperCase())
      .join('|'),
  );

  const day = useStore(chart, ({ date }) => date);

  // Cleanup runs when a dependency changes and on unmount. The symbols aren't a dependency, so
  // prices outlive a change of positions.
  useEffect(() => {
    const { marketPrices, previousCloses } = initialBroker;
    return () => broker.set({ marketPrices, previousCloses });
  }, [broker, isLive, day]);

  useEffect(() => {
    if (!socket || !isLive || !symbolKey) return;
    const symbols = symbolKey.split('|');
    const held = new Set(symbols.map(canonicalSymbol));

    function setPrice(streamed: string, date: string, price: Figure, previousClose: Figure) {
      const symbol = canonicalSymbol(streamed);
      // A stream may start with an earlier day's last price.
      const isOfToday = etDateOf(date) === currentTradingDate(symbol);
      if (!held.has(symbol) || !isFigure(price) || !isOfToday) return;
      // Spreading `false` adds nothing: an unchanged price keeps its map, and a previous close of
      // 0 doesn't replace a known one.
      broker.set(({ marketPrices, previousCloses }) => ({
        ...(marketPrices[symbol] !== price && {
          marketPrices: { ...marketPrices, [symbol]: price },
        }),
        ...(isFigure(previousClose) &&
          previousClose > 0 &&
          previousCloses[symbol] !== previousClose && {
            previousCloses: { ...previousCloses, [symbol]: previousClose },
          }),
      }));
    }
    const onBar = ({ symbol, bar }: LiveBarEvent) =>
      setPrice(symbol, bar.date, bar.close, bar.prevClose);
    // A tick with `aggregateBar` also arrives as a bar.
    const onTick = ({ symbol, tick, aggregateBar }: LiveTickEvent) => {
      if (!aggregateBar) setPrice(symbol, tick.date, tick.close, tick.prevClose);
    };
    const onStatus = ({ symbol: streamed, status }: LiveBarStatusEvent) => {
      if (status !== 'error' && status !== 'stopped') return;
      // Copied because `delete` would otherwise change the map that the store's readers hold.
      const marketPrices = { ...broker.get().marketPrices };
      delete marketPrices[canonicalSymbol(streamed)];
      broker.set({ marketPrices });
    };
    const unfollow = subscriptions.follow(symbols.map((symbol) => ({ symbol, barSize: '1 min' })));
    const stop = listen(socket, {
      'live-bar': onBar,
      'live-tick': onTick,
      'live-bar-status': onStatus,
    });
    return () => {
      unfollow();
      stop();
    };
  }, [broker, subscriptions, socket, isLive, symbolKey]);
}
