import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import {
  isSameEtDayRecord,
  loggedAt,
  orderIntentKey,
  pendingIntentKey,
  restoreRecord,
} from './records';

/** Open windows evaluate a strategy at almost the same time, and each asks for its approval. */
const MAX_WINDOW_DELAY_MS = 5_000;

function isOfOtherWindow(one: StrategyExecutionRecord, other: StrategyExecutionRecord): boolean {
  const delay = Math.abs(Date.parse(one.createdAt) - Date.parse(other.createdAt));
  return orderIntentKey(one) === orderIntentKey(other) && delay < MAX_WINDOW_DELAY_MS;
}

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
  const newest: StrategyExecutionRecord[] = [];
  for (const entry of entries.toSorted((first, second) => loggedAt(second) - loggedAt(first))) {
    const record = restoreRecord(entry);
    const isKnown = (one: StrategyExecutionRecord) =>
      pendingIntentKey(one) === pendingIntentKey(record!) || isOfOtherWindow(one, record!);
    if (record && !newest.some(isKnown)) newest.push(record);
  }
  return newest.filter((record) => !decided.has(record.id) && isSameEtDayRecord(record, now));
}
