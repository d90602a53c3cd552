import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import {
  isSameEtDayRecord,
  loggedAt,
  restorePendingManualRecord,
  strategySymbolKey,
} from './records';

/**
 * Returns the approvals still pending, newest first. One with any other status in the log is
 * decided, whatever the order of the lines, and a newer signal replaces an older one.
 */
export function findOpenApprovals(
  entries: readonly StrategyExecutionLogEntry[],
  now: number,
): StrategyExecutionRecord[] {
  const decided = new Set(
    entries.filter(({ status }) => status !== 'pending_manual').map(({ id }) => id),
  );
  const newest = new Map<string, StrategyExecutionLogEntry>();
  for (const entry of entries.toSorted((first, second) => loggedAt(second) - loggedAt(first))) {
    const { strategyId, symbol = '' } = entry;
    const key = strategySymbolKey({ strategyId, symbol });
    if (!newest.has(key)) newest.set(key, entry);
  }
  return [...newest.values()]
    .filter(({ id }) => !decided.has(id))
    .map(restorePendingManualRecord)
    .filter((record) => record !== null)
    .filter((record) => isSameEtDayRecord(record, now));
}
