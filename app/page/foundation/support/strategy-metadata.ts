import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { normalizeRunScope } from '../../../shared/run-scope';
import { normalizeSymbolList } from '../../../shared/symbols';
import { readDateText, readText } from '../../../shared/value-readers';

const MAX_ID_LENGTH = 240;
const MAX_NAME_LENGTH = 180;

function choose<Value extends string>(list: readonly Value[], value: unknown): Value | null {
  return list.find((known) => known === value) ?? null;
}

/** Returns the strategy's metadata, without its rules and code. Null if it has no id. */
export function describeStrategy(strategy: ClientStrategyDocument) {
  const strategyId = readText(strategy.id).trim().slice(0, MAX_ID_LENGTH);
  if (!strategyId) return null;
  const { definition } = strategy;
  const legs = [definition?.entry, definition?.takeProfit, definition?.stopLoss];
  const symbols = normalizeSymbolList(strategy.symbols);
  return {
    diagnosticSchemaVersion: 1,
    strategyId,
    name: readText(strategy.name).trim().slice(0, MAX_NAME_LENGTH) || 'Untitled Strategy',
    status: choose(['draft', 'active', 'paused'], strategy.status) ?? 'draft',
    symbols,
    runScope: normalizeRunScope(strategy.runScope, symbols),
    executionMode: choose(['alert', 'manual', 'live'], definition?.executionMode),
    version: Number.isFinite(strategy.version) ? strategy.version || 1 : 1,
    createdAt: readDateText(strategy.createdAt),
    updatedAt: readDateText(strategy.updatedAt),
    hasDefinition: Boolean(definition),
    hasReview: Boolean(strategy.review),
    hasInfographic: Boolean(strategy.infographic),
    parameterCount: Array.isArray(definition?.parameters) ? definition.parameters.length : 0,
    actionCount: legs.filter((leg) => leg?.enabled === true).length,
    metadataUpdatedAt: new Date().toISOString(),
    deleted: false,
  };
}

/** Returns the strategy's document id, which may contain no slash or dot. */
export function strategyDocumentId(strategyId: string): string {
  // Half an emoji, as at the end of a shortened text, can't be encoded.
  const text = strategyId.replace(/\p{Surrogate}/gu, '\ufffd');
  return encodeURIComponent(text).replaceAll('.', '%2E').slice(0, MAX_ID_LENGTH);
}
