import { useEffect } from 'react';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import { canonicalSymbol } from '../../../shared/symbols';
import { isFigure, type Figure } from '../../foundation/format';
import { listen } from '../../foundation/live';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';

/** Streams the prices of all positions, including those that aren't on the watchlist. */
export function useLivePositionPrices({ broker, connection, subscriptions }: Desk): void {
  const socket = useStore(connection, (state) => state.socket);
  const isLive = useStore(connection, isFeedLive);
  const symbolKey = useStore(broker, ({ account }) =>
    account?.positions
      .filter(({ instrument }) => !instrument)
      .map(({ symbol }) => symbol.trim().toUpperCase())
      .join('|'),
  );

  useEffect(() => {
    if (!socket || !isLive || !symbolKey) return;
    const symbols = symbolKey.split('|');
    const held = new Set(symbols.map(canonicalSymbol));

    function setPrice(streamed: string, price: Figure, previousClose: Figure) {
      const symbol = canonicalSymbol(streamed);
      if (!held.has(symbol) || !isFigure(price)) return;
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
    const onBar = ({ symbol, bar }: LiveBarEvent) => setPrice(symbol, bar.close, bar.prevClose);
    // A tick with `aggregateBar` also arrives as a bar.
    const onTick = ({ symbol, tick, aggregateBar }: LiveTickEvent) => {
      if (!aggregateBar) setPrice(symbol, tick.close, tick.prevClose);
    };
    const unfollow = subscriptions.follow(symbols.map((symbol) => ({ symbol, barSize: '1 min' })));
    const stop = listen(socket, { 'live-bar': onBar, 'live-tick': onTick });
    return () => {
      unfollow();
      stop();
    };
  }, [broker, subscriptions, socket, isLive, symbolKey]);
}
