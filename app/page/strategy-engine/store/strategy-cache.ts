/** Caches the server's strategies in the browser, so that the page can start without waiting. */
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import {
  shouldUseIncomingStrategy,
  sortStrategiesByUpdatedAt,
} from '../../../shared/client-strategy-versions';
import { isRecord } from '../../../shared/value-readers';
import { fetchClientStrategies } from '../../foundation/api';
import { createLogger } from '../../foundation/logger';
import { createStoredValue } from '../../foundation/store';
import { queueStrategyMetadataSync } from '../../foundation/support';

const logger = createLogger('ClientStrategyStore');

const cache = createStoredValue({
  key: 'client_strategy_documents_v1',
  changeEvent: 'client-strategy-store-change',
  parse: (stored) =>
    Array.isArray(stored) ? (stored as ClientStrategyDocument[]).filter(isRecord) : [],
  recover(error) {
    logger.error('Failed to read strategies:', error);
    return [];
  },
});

export const readClientStrategyDocuments: () => ClientStrategyDocument[] = cache.read;
export const subscribeClientStrategyDocuments = cache.subscribe;

/**
 * Merges the server's strategies into the cache, except for those that are older than the cached
 * copy, and returns all. A strategy that was edited in its file keeps its date and version. Never
 * rejects.
 */
export async function pullClientStrategies(): Promise<ClientStrategyDocument[]> {
  let strategies = readClientStrategyDocuments();
  try {
    const incoming = await fetchClientStrategies();
    // Read again: another window may have written in the meantime.
    strategies = readClientStrategyDocuments();
    if (incoming.length === 0) return strategies;
    const merged = new Map(strategies.map((strategy) => [strategy.id, strategy]));
    for (const strategy of incoming) {
      const known = merged.get(strategy.id);
      if (!known || !shouldUseIncomingStrategy(known, strategy)) merged.set(strategy.id, strategy);
    }
    const current = sortStrategiesByUpdatedAt([...merged.values()]);
    if (JSON.stringify(current) === JSON.stringify(strategies)) return strategies;
    strategies = current;
    strategies.forEach(queueStrategyMetadataSync);
    cache.write(strategies);
  } catch (error) {
    logger.warn('Pull from server failed:', error);
  }
  return strategies;
}
