import { codedText } from '../../../shared/coded-texts';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { isCoolingDown } from '../../../shared/strategy-order-rules';
import {
  executionIdOf,
  explain,
  hasNoOrder,
  loggedAt,
  pendingIntentKey,
  readOutcome,
  restoreRecord,
  sortByLogTime,
} from './records';

/** Long enough to show a failure from Friday after a long weekend. */
const MAX_AGE_MS = 7 * 86_400_000;

export const outcomeUnknown = codedText('OUTCOME_UNKNOWN');

const isExit = ({ payload }: Pick<StrategyExecutionLogEntry, 'payload'>) =>
  payload?.intent === 'exit';

/**
 * Removes the failures that a newer record makes obsolete: its own, and orders of the same kind
 * that couldn't be sent.
 */
export function dropOutdated(
  failures: readonly StrategyExecutionRecord[],
  newer: StrategyExecutionRecord,
): StrategyExecutionRecord[] {
  return failures.filter(
    (one) =>
      one.id !== newer.id &&
      !(hasNoOrder(one) && pendingIntentKey(one) === pendingIntentKey(newer)),
  );
}

export function addOutcome(
  failures: readonly StrategyExecutionRecord[],
  outcome: StrategyExecutionRecord,
): StrategyExecutionRecord[] {
  const others = dropOutdated(failures, outcome);
  return outcome.error ? [...others, outcome] : others;
}

/** Whether an order, maybe from another window, may still be on its way to the broker. */
export function isInFlight(entry: StrategyExecutionLogEntry, now: number): boolean {
  return entry.status === 'submitting' && isCoolingDown(loggedAt(entry), now);
}

const outcomes = ['error', 'live_submitted', 'submitting', 'expired'];

/** Returns the last outcome of each execution, in the order of the log. */
function findOutcomes(entries: readonly StrategyExecutionLogEntry[]): StrategyExecutionLogEntry[] {
  const latest = new Map<string, StrategyExecutionLogEntry>();
  for (const entry of sortByLogTime(entries)) {
    const { status = '', isWithdrawn } = entry;
    if (!outcomes.includes(status)) continue;
    const id = executionIdOf(entry);
    const earlier = latest.get(id);
    // Another window may have sent the order that this one refused.
    if (hasNoOrder(entry) && !isWithdrawn && earlier && !hasNoOrder(earlier)) continue;
    latest.delete(id);
    latest.set(id, entry);
  }
  return [...latest.values()];
}

/**
 * Returns the logged orders that failed after sending, have a warning or no known outcome, and the
 * exits that weren't sent.
 */
export function findFailedOrders(
  entries: readonly StrategyExecutionLogEntry[],
  now: number,
): StrategyExecutionRecord[] {
  return findOutcomes(entries.filter((entry) => now - loggedAt(entry) < MAX_AGE_MS))
    .filter(({ status }) => status !== 'expired')
    .flatMap((entry) => {
      if (entry.status !== 'submitting')
        return readOutcome(entry) === 'notSent' && !isExit(entry) ? [] : entry;
      const unknown = { ...entry, status: 'error' as const, ...explain([outcomeUnknown]) };
      return isInFlight(entry, now) ? [] : unknown;
    })
    .map(restoreRecord)
    .filter((record) => record !== null)
    .reduce<StrategyExecutionRecord[]>(addOutcome, []);
}
