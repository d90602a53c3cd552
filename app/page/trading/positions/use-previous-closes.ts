/*
 * Supplies the previous close for each position, looking first in the given map, then on the
 * position, then among closes fetched here. An effect requests whatever none of these sources has,
 * and storing a reply renders the caller again with the new figure. Fetched closes are keyed by
 * symbol and New York date, so yesterday's entry is no longer found after midnight there.
 */
import { useEffect, useRef, useState } from 'react';
import type { BrokerPosition } from '../../../shared/broker-records';
import { etDateOf } from '../../../shared/market-time';
import { isFigure, type Figure } from '../../foundation/format';
import { createLogger } from '../../foundation/logger';

const logger = createLogger('OpenPositionsPanel');

/** Symbols in the spelling of the host's maps. */
export const symbolOf = ({ symbol }: { symbol: string }) => symbol.trim().toUpperCase();

/**
 * Turns zero and negative prices into null, so that the ?? chain in findClose moves on to the next
 * source.
 */
const positive = (price: Figure) => (isFigure(price) && price > 0 ? price : null);

/** The previous close changes with the day. */
const dailyKeyOf = (symbol: string) => `${symbol} ${etDateOf(Date.now())}`;

export interface PreviousCloseSources {
  previousClosesBySymbol: Readonly<Record<string, number | null>>;
  fetchPreviousClose: (symbol: string) => Promise<{ close: number | null } | null>;
}

type ClosesByKey = Readonly<Record<string, number>>;

function findClose(
  position: BrokerPosition,
  closes: PreviousCloseSources['previousClosesBySymbol'],
  fetched: ClosesByKey,
): number | null {
  const symbol = symbolOf(position);
  return (
    positive(closes[symbol]) ??
    positive(position.previousClose) ??
    positive(fetched[dailyKeyOf(symbol)])
  );
}

/** Returns the previous close of each position, and fetches the missing ones. */
export function usePreviousCloses(
  positions: BrokerPosition[],
  { previousClosesBySymbol: closes, fetchPreviousClose }: PreviousCloseSources,
): (position: BrokerPosition) => number | null {
  const [fetched, setFetched] = useState<ClosesByKey>({});
  // A ref, because marking a request must not cause a render. It stops a second request for a
  // symbol when the effect runs again before the first has finished, or when two positions share
  // the symbol.
  const pending = useRef(new Set<string>());

  // A failed fetch is retried when the dependencies change.
  useEffect(() => {
    async function ask(symbol: string) {
      pending.current.add(symbol);
      try {
        // A missing close leaves the state untouched; storing it would run the effect again and
        // repeat the request in a loop.
        const close = positive((await fetchPreviousClose(symbol))?.close);
        if (close) setFetched((known) => ({ ...known, [dailyKeyOf(symbol)]: close }));
      } catch (error) {
        logger.error(`Failed to fetch previous close for ${symbol}:`, error);
      } finally {
        pending.current.delete(symbol);
      }
    }
    for (const position of positions) {
      if (position.instrument) continue;
      const symbol = symbolOf(position);
      if (pending.current.has(symbol) || findClose(position, closes, fetched)) continue;
      void ask(symbol);
    }
  }, [positions, closes, fetched, fetchPreviousClose]);

  return (position) => findClose(position, closes, fetched);
}
