import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { executionIdOf, loggedAt, restoreRecord } from './records';

/** Long enough for a failure on Friday to be seen after a long weekend. */
const MAX_AGE_MS = 7 * 86_400_000;

export const OUTCOME_UNKNOWN =
  'The outcome of the order is unknown. Check your position and open orders.';

/** The logged orders that were sent and then failed, drew a warning, or never got an outcome. */
export function findFailedOrders(
  entries: readonly StrategyExecutionLogEntry[],
  now: number,
): StrategyExecutionRecord[] {
  const outcomes = new Map(
    entries
      .filter(({ status }) => status === 'error' || status === 'live_submitted')
      .map((entry) => [executionIdOf(entry), entry]),
  );
  return entries
    .filter((entry) => entry.status === 'submitting' && now - loggedAt(entry) < MAX_AGE_MS)
    .flatMap((sent) => {
      const unknown = { ...sent, status: 'error' as const, error: OUTCOME_UNKNOWN };
      const record = restoreRecord(outcomes.get(executionIdOf(sent)) ?? unknown);
      return record?.error ? [record] : [];
    });
}
