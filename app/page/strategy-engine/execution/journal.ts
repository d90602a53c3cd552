/**
 * What has become of each match that asked for an order. Those of earlier page loads come from the
 * server's log. All that decides on the next order is read from here.
 */
import { codedText } from '../../../shared/coded-texts';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { groupBy } from '../../../shared/group-by';
import { isCoolingDown, isExitElsewhere } from '../../../shared/strategy-order-rules';
import { explain } from '../../../shared/strategy-outcomes';
import type { ExecutionApi } from './execution-api';
import {
  evaluationOfDay,
  expire,
  hasNoOrder,
  hasOrder,
  isClosedOtherwise,
  isOfSetTime,
  isRefusedFor,
  isSameEtDayRecord,
  loggedAt,
  restoreRecord,
  strategySymbolKey,
} from './records';

type Entry = StrategyExecutionLogEntry;

export interface Execution {
  record: StrategyExecutionRecord;
  /** This page knows more of it than the log. */
  isOwn: boolean;
  /** Whether an attempt was made to send the order. */
  wasTried: boolean;
  /** Whether this page waits for the outcome. */
  isUnderway: boolean;
  /** Whether the order was sent, or may have been. */
  isSent: boolean;
  /** Whether the user sees its error until they close it. */
  hasCard: boolean;
  /** Milliseconds since 1970. */
  changedAt: number;
  /** In the log. */
  lineCount: number;
  /** The result of the closed trade. */
  closed: Pick<Entry, 'pnl' | 'closedAt'> | null;
}

/** Long enough to show a failure from Friday after a long weekend. */
const MAX_CARD_AGE_MS = 7 * 86_400_000;

export const outcomeUnknown = codedText('OUTCOME_UNKNOWN');

/** Whether an order, maybe of an earlier page, may still be on its way to the broker. */
export const isInFlight = (entry: Entry, now: number): boolean =>
  entry.status === 'submitting' && isCoolingDown(loggedAt(entry), now);

/** Reads the log lines of one execution, oldest first. */
function readExecution(lines: readonly Entry[], now: number): Execution {
  let last = lines[0]!;
  let isSent = false;
  for (const line of lines) {
    const { status, isWithdrawn = false } = line;
    // A page may refuse what an earlier one has sent, or ask for it again.
    const isRefusal = hasNoOrder(restoreRecord(line));
    // What the server couldn't log at once comes late.
    const isOutdated = status === 'error' && last.status === 'live_submitted';
    const isRequest = status === 'pending_manual' && last.status !== status;
    if (!isWithdrawn && ((isSent && isRefusal) || isOutdated || isRequest)) continue;
    isSent = !isWithdrawn && (isSent || status === 'submitting' || status === 'live_submitted');
    last = line;
  }
  const restored = restoreRecord(last);
  const isLost = last.status === 'submitting' && !isInFlight(last, now);
  const isUnanswered = last.status === 'pending_manual' && !isSameEtDayRecord(restored, now);
  const record: StrategyExecutionRecord = isLost
    ? { ...restored, status: 'error', outcome: 'unknown', ...explain([outcomeUnknown]) }
    : isUnanswered
      ? expire(restored)
      : restored;
  const { status, outcome, payload } = record;
  const changedAt = loggedAt(last);
  return {
    record,
    isOwn: false,
    wasTried: lines.some((line) => ['submitting', 'live_submitted'].includes(line.status ?? '')),
    isUnderway: false,
    isSent,
    hasCard:
      ['error', 'live_submitted'].includes(status) &&
      (outcome !== 'notSent' || payload.intent === 'exit') &&
      !isClosedOtherwise(record) &&
      !isRefusedFor(record, 'OVERLAP_GUARD') &&
      now - changedAt < MAX_CARD_AGE_MS &&
      hasOrder(record),
    changedAt,
    lineCount: lines.length,
    closed: Number.isFinite(last.pnl) ? last : null,
  };
}

/** Whether the order is on its way, or failed for a reason that the user knows, and wasn't approved. */
export const isHidden = ({ status, isApproved }: StrategyExecutionRecord) =>
  status === 'submitting' && !isApproved;

/** Whether an approval has been answered. */
export const isAnswered = ({ isSent, record }: Execution) =>
  isSent || record.status === 'rejected' || record.status === 'handled';

interface JournalOptions {
  api: Pick<ExecutionApi, 'log' | 'keep'>;
  now: () => number;
  onChange: () => void;
}

export function createJournal({ api, now, onChange }: JournalOptions) {
  const executions = new Map<string, Execution>();

  function change(record: StrategyExecutionRecord, changes: Partial<Execution>): void {
    const known = executions.get(record.id);
    const isNew = { wasTried: false, isUnderway: false, isSent: false, lineCount: 0, closed: null };
    // What nobody has seen so far becomes the newest.
    if (changes.record && known && isHidden(known.record)) executions.delete(record.id);
    // Nobody sees an order before its outcome, unless they have approved it.
    const hidden = { ...record, status: 'submitting' as const };
    executions.set(record.id, {
      ...(known ?? { ...isNew, record: hidden, isOwn: true, hasCard: false }),
      changedAt: now(),
      ...changes,
    });
    onChange();
  }

  return {
    /** In the order in which they were asked for. */
    list: (): Execution[] => [...executions.values()],
    find: (id: string) => executions.get(id),

    /**
     * Returns the last one that the same evaluation has led to. Without an account, that was nothing; nor
     * was an approval that an edit has withdrawn.
     */
    findEarlier(record: StrategyExecutionRecord): StrategyExecutionRecord | undefined {
      return [...executions.values()].findLast(
        (one) =>
          one.record.account !== null &&
          (one.record.status !== 'expired' || one.record.strategyRules === record.strategyRules) &&
          one.record.evaluationKey === record.evaluationKey &&
          !isExitElsewhere(one.record, record) &&
          evaluationOfDay(one.record) === evaluationOfDay(record),
      )?.record;
    },

    /** Whether the strategy has entered today at the same set time, before an edit has moved that. */
    hasEnteredBefore(entry: StrategyExecutionRecord): boolean {
      const { evaluationKey } = entry;
      const trigger = evaluationKey.slice(0, evaluationKey.lastIndexOf('|') + 1);
      return (
        isOfSetTime(entry) &&
        [...executions.values()].some(
          ({ isSent, record }) =>
            isSent &&
            record.payload.intent !== 'exit' &&
            record.evaluationKey !== evaluationKey &&
            record.evaluationKey.startsWith(trigger) &&
            strategySymbolKey(record) === strategySymbolKey(entry),
        )
      );
    },

    /** Call it before an order is sent, and `end` with the outcome. */
    begin: (record: StrategyExecutionRecord) =>
      change(record, { wasTried: true, isUnderway: true, ...(record.isApproved && { record }) }),
    end(record: StrategyExecutionRecord): void {
      const isSent = executions.get(record.id)?.isSent || !hasNoOrder(record);
      change(record, { isUnderway: false, isSent });
    },

    /** For an order that hasn't been sent or shown. */
    forget: (id: string) => void executions.delete(id),

    /** Shows a change, and logs it. */
    note(record: StrategyExecutionRecord, { hasCard = false } = {}): void {
      change(record, { record, isOwn: true, hasCard });
      void api.log(record);
    },

    /** Shows an approval whose order this page hasn't sent, as if nobody had tried. */
    returnApproval: (record: StrategyExecutionRecord) =>
      change(record, { record, wasTried: false }),

    /** Shows the newest order on a card. It may change with each price: only the last change is logged. */
    updateApproval(record: StrategyExecutionRecord): void {
      change(record, { record, isOwn: true });
      api.keep(record);
    },

    /** Takes up the log, newest first. `resume` gets the exits that other pages were trying to send. */
    restore(
      entries: readonly Entry[],
      resume: (record: StrategyExecutionRecord) => StrategyExecutionRecord,
    ): void {
      const lines = entries.toSorted((first, next) => loggedAt(first) - loggedAt(next));
      for (const [id, ofOne] of groupBy(lines, (entry) => restoreRecord(entry).id)) {
        const known = executions.get(id);
        const read = readExecution(ofOne, now());
        if (known?.isUnderway) continue;
        // An earlier page may have sent what this one has refused, and have seen another position. What the
        // server has refused for another order waits for the log.
        const isOfOther =
          !known?.isSent && (isAnswered(read) || known?.record.status === 'submitting');
        if (known?.isOwn && !isOfOther) {
          Object.assign(known, { closed: read.closed, isSent: read.isSent });
        } else if (known?.lineCount !== ofOne.length || known.record.status === 'submitting') {
          const record = read.record.isRetried ? resume(read.record) : read.record;
          executions.set(id, { ...read, record });
        }
      }
      onChange();
    },
  };
}

export type Journal = ReturnType<typeof createJournal>;
