/** Caches the server's strategies in the browser, so that the page can start without waiting. */
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { sortStrategiesByUpdatedAt } from '../../../shared/client-strategy-versions';
import { readStrategy } from '../../../shared/client-strategy-symbols';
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
    Array.isArray(stored)
      ? (stored as ClientStrategyDocument[]).filter(isRecord).map(readStrategy)
      : [],
  recover(error) {
    logger.error('Failed to read strategies:', error);
    return [];
  },
});

export const readClientStrategyDocuments: () => ClientStrategyDocument[] = cache.read;
export const subscribeClientStrategyDocuments = cache.subscribe;

/**
 * Replaces the cache with the server's strategies, so that deleted ones are gone, and returns them.
 * Rejects if they can't be read: the cached ones go on.
 */
export async function pullClientStrategies(): Promise<ClientStrategyDocument[]> {
  const strategies = sortStrategiesByUpdatedAt(await fetchClientStrategies());
  if (JSON.stringify(strategies) === JSON.stringify(readClientStrategyDocuments())) {
    return strategies;
  }
  strategies.forEach(queueStrategyMetadataSync);
  try {
    cache.write(strategies);
  } catch (error) {
    logger.warn('Failed to store strategies:', error);
  }
  return strategies;
}
