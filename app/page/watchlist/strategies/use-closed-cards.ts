import { useState } from 'react';
import { createLogger } from '../../foundation/logger';
import { createStoredValue, useStoredValue } from '../../foundation/store';

/** More than the failed orders that the execution log can restore. */
const MAX_IDS = 1000;

const logger = createLogger('StrategyDesk');

const closedCards = createStoredValue<string[]>({
  key: 'client_strategy_closed_cards',
  parse: (stored) => (Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []),
});

/** Remembers which failed orders the user has dismissed, across visits and windows. */
export function useClosedCards() {
  const storedIds = useStoredValue(closedCards);
  // A card must close even if storage is full.
  const [ownIds, setOwnIds] = useState<readonly string[]>([]);
  return {
    isClosed: (id: string) => ownIds.includes(id) || storedIds.includes(id),
    close(id: string): void {
      setOwnIds((ids) => [...ids, id]);
      try {
        closedCards.write([...closedCards.read(), id].slice(-MAX_IDS));
      } catch (error) {
        logger.warn('Failed to remember a closed card:', error);
      }
    },
  };
}
