import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import type { ExecutionApi } from './execution-api';
import { addOutcome, findFailedOrders } from './failed-orders';
import { findOpenApprovals } from './open-approvals';
import { evaluationOfDay, hasNoOrder, pendingIntentKey } from './records';
import type { PendingApproval } from './types';

type Execution = StrategyExecutionRecord;

const MAX_RECORDS = 50;

/** What the user sees of strategy orders, and the log lines that this page writes. */
export function createDeskRecords(log: ExecutionApi['log'], onChange: () => void) {
  /** The last record of each evaluation. */
  const ofEvaluations = new Map<string, Pick<StrategyExecutionLogEntry, 'payload' | 'position'>>();
  let recent: readonly Execution[] = [];
  let pending: readonly PendingApproval[] = [];
  let failed: readonly Execution[] = [];
  /** Those of other windows and earlier page loads. */
  let othersFailed: readonly Execution[] = [];

  /** Replaces the record with the same id, or adds it as the newest. */
  function show(record: Execution): void {
    const isShown = recent.some(({ id }) => id === record.id);
    recent = isShown
      ? recent.map((shown) => (shown.id === record.id ? record : shown))
      : [record, ...recent].slice(0, MAX_RECORDS);
    onChange();
  }

  function note(record: Execution): void {
    ofEvaluations.set(evaluationOfDay(record), record);
    show(record);
    void log(record);
  }

  /** Records the final status of an approval or a match. */
  function settle(record: Execution): void {
    pending = pending.filter(({ id }) => id !== record.id);
    note(record);
  }

  return {
    getRecent: () => recent,
    getPending: () => pending,
    getFailed: () => failed,

    show,
    settle,

    /**
     * Records the end of an attempt to send an order. Failures stay visible however many records
     * follow.
     */
    settleAttempt(record: Execution): void {
      failed = addOutcome(failed, record);
      settle(record);
    },

    /** Returns the last record of the same evaluation. */
    findEarlier: (record: Execution) => ofEvaluations.get(evaluationOfDay(record)),
    /** From now on, the evaluation has led to this order. */
    claimEvaluation: (record: Execution) => void ofEvaluations.set(evaluationOfDay(record), record),

    addApproval(record: Execution): void {
      pending = [record, ...pending];
      note(record);
    },
    /** While its order is being sent. */
    takeApproval(approval: PendingApproval): void {
      pending = pending.filter((one) => one !== approval);
    },
    returnApproval(approval: PendingApproval): void {
      pending = [approval, ...pending];
      show(approval);
    },

    /** Drops the record of an order that this page hasn't sent. */
    dropUnsent({ id }: Execution): void {
      recent = recent.filter(
        (one) => one.id !== id || (one.status === 'error' && !hasNoOrder(one)),
      );
    },
    /** Drops the card of an order that this page hasn't sent. */
    dropCard({ id }: Execution): void {
      failed = failed.filter((one) => one.id !== id || !hasNoOrder(one));
    },

    /**
     * Adds what other windows and earlier page loads have logged. This page's own records are newer
     * than the log, which is read several times.
     */
    restore(
      entries: readonly StrategyExecutionLogEntry[],
      now: number,
      resume: (record: Execution) => Execution,
    ): void {
      for (const entry of entries.toReversed()) {
        const { strategyId, symbol, evaluationKey, createdAt } = entry;
        if (!symbol || !evaluationKey || !createdAt) continue;
        const owner = { strategyId, symbol, evaluationKey, createdAt };
        ofEvaluations.set(evaluationOfDay(owner), entry);
      }
      const isOther = ({ id }: Execution) => !recent.some((record) => record.id === id);
      const known = new Set(pending.map(pendingIntentKey));
      const restored = findOpenApprovals(entries, now).filter(
        (record) => isOther(record) && !known.has(pendingIntentKey(record)),
      );
      pending = [...pending, ...restored];
      const failures = findFailedOrders(entries, now).filter(isOther).map(resume);
      failed = failed.filter((one) => !othersFailed.includes(one)).reduce(addOutcome, failures);
      othersFailed = failures;
      recent = [...restored, ...recent].slice(0, MAX_RECORDS);
    },
  };
}

export type DeskRecords = ReturnType<typeof createDeskRecords>;
