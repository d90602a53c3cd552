import { createLogger } from '../../foundation/logger';
import { createStore, createStoredValue, useStore, useStoredValue } from '../../foundation/store';

/** More than the failed orders that the execution log can restore. */
const MAX_IDS = 1000;

const logger = createLogger('StrategyDesk');

const storedIds = createStoredValue<string[]>({
  key: 'client_strategy_closed_cards',
  parse: (stored) => (Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []),
});

/** Those of this page: a card must close even if storage is full. */
const ownIds = createStore<Record<string, true>>({});

/** Dismisses the card of a failed order, or a notice, in all windows and for good. */
export function closeCard(id: string): void {
  ownIds.set({ [id]: true });
  try {
    storedIds.write([...storedIds.read(), id].slice(-MAX_IDS));
  } catch (error) {
    logger.warn('Failed to remember a closed card:', error);
  }
}

/** Returns the function that tells whether the user has dismissed a card. */
export function useClosedCards(): (id: string) => boolean {
  const stored = useStoredValue(storedIds);
  const own = useStore(ownIds);
  return (id) => id in own || stored.includes(id);
}
