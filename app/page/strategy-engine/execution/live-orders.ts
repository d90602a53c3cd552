import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isStopLoss, waitsForOpen } from '../../../shared/strategy-order-rules';
import { explain } from '../../../shared/strategy-outcomes';
import { createExitRetries, isReplaced, isStillDue, wasClosedSince } from './exit-retries';
import { findOverlap } from './overlap-guard';
import { hasNoOrder, isClosedOtherwise, isRefusedFor, refuse } from './records';
import { findRefusal, isReported } from './refusals';
import type { DeskParts } from './types';

type Execution = StrategyExecutionRecord;

interface LiveOrdersOptions extends DeskParts {
  /** Called for an order that the strategy may not send by itself any more. */
  askUser: (record: Execution) => void;
}

/** Sends orders that need no approval, and decides what becomes of those that weren't sent. */
export function createLiveOrders({ askUser, ...parts }: LiveOrdersOptions) {
  const { api, journal, sendOrder, log, findRun, now } = parts;
  const exitRetries = createExitRetries((record) => {
    // One that was under way when the user signed out is scheduled afterwards.
    if (log.isOpen()) void retryExit(record);
  }, now);

  /**
   * A stop-loss may follow each price, but moves once a minute, to the newest one. Returns whether this one
   * isn't to be sent now.
   */
  function holdStop(record: Execution): boolean {
    if (!isStopLoss(record)) return false;
    const waiting = exitRetries.list(record).filter(isStopLoss);
    const sent = journal.list().flatMap((one) => (one.isSent ? one.record : []));
    if (isReplaced(record, [...waiting, ...sent])) {
      settle(record, refuse(record, codedText('ALREADY_EXITING')));
      return true;
    }
    const isTooSoon = findOverlap(journal.list(), record, now()) !== null;
    if (!isTooSoon || !exitRetries.schedule(record, true)) return false;
    // The strategy may not ask again after a reload.
    if (record.asksOnce && waiting.length === 0)
      void api.log({ ...refuse(record, codedText('ORDER_TOO_SOON')), isRetried: true });
    return true;
  }

  async function send(record: Execution, recheck?: () => Promise<number>): Promise<void> {
    if (holdStop(record)) return;
    const outcome = await sendOrder(record, recheck);
    const { payload, account, error } = outcome;
    // Nobody has read the order before it was sent.
    const isHeld = waitsForOpen(payload, account?.broker, now());
    settle(
      record,
      isHeld && !error ? { ...outcome, ...explain([codedText('WAITS_FOR_OPEN')]) } : outcome,
    );
  }

  /** Sends an exit as soon as the checks that have refused it allow that. */
  const postpone = (record: Execution, reason: CodedText) =>
    settle({ ...record, reasons: [reason] }, { ...refuse(record, reason), isRetried: true });

  /** Shares that were bought since the position was closed need an exit of their own. */
  async function retryExit(record: Execution): Promise<void> {
    // The computer may have slept over the close.
    if (!isStillDue(record, now())) {
      const reasons = [codedText('ORDER_NOT_SENT'), codedText('HELD_UP_TOO_LONG')];
      return settle(record, refuse(record, ...reasons));
    }
    // One that has passed the checks, and that only the broker holds up, doesn't wait for a price.
    const isPostponed = record.reasons?.some(({ code }) => code === 'SAFETY_BLOCKED');
    const run = isPostponed ? findRun(record) : undefined;
    const refusal = run && findRefusal(run, record, parts);
    if (refusal) return postpone(record, refusal.reason);
    const fills = await api.readFills(record.account).catch(() => []);
    if (!wasClosedSince(record, fills)) return send({ ...record, ...explain([]) });
    settle(record, refuse(record, codedText('NO_POSITION_LEFT')));
  }

  function settle(record: Execution, outcome: Execution): void {
    const isSoonOver = isRefusedFor(outcome, 'ORDER_TOO_SOON', 'SAFETY_BLOCKED');
    const isRetried = outcome.isRetried === true && exitRetries.schedule(record, isSoonOver);
    if (!isRetried) exitRetries.cancel(record);
    const known = journal.find(record.id);
    const wasRetried = known?.record.isRetried === true;

    if (isRefusedFor(outcome, 'APPROVAL_NEEDED')) return askUser(record);
    if (isRefusedFor(outcome, 'ORDER_SENT_BEFORE')) return log.readNow();
    // The strategy decides again.
    if (isRefusedFor(outcome, 'ACCOUNT_UNREADABLE')) return journal.forget(record.id);
    if (isClosedOtherwise(outcome)) {
      // Or the next page load would go on trying.
      if (wasRetried) journal.note({ ...outcome, status: 'expired' });
      return;
    }
    // An earlier attempt may have reached the broker, as its card says.
    if (known?.isSent && hasNoOrder(outcome) && !outcome.isWithdrawn) {
      if (!isRetried) journal.note({ ...known.record, isRetried }, { hasCard: true });
      return;
    }
    const hasCard =
      // Whoever stopped the strategy expects no entries.
      record.payload.intent === 'exit' || !isRefusedFor(outcome, 'STRATEGY_NOT_ACTIVE');
    // A strategy that matches at every price fails for the same reason again and again. But the next page load
    // has to know each exit that waits.
    const isNew = wasRetried !== isRetried || !isReported(journal.list(), outcome);
    if (isNew) journal.note({ ...outcome, isRetried }, { hasCard });
    // Or it would count as sent after a reload.
    else if (outcome.isWithdrawn)
      void api.log({ ...outcome, isRetried, status: isRetried ? 'error' : 'expired' });
  }

  return {
    send,

    postpone,

    listWaitingExits: exitRetries.list,

    /** Goes on with an exit that an earlier page load was still trying to send. */
    resumeRetries(record: Execution): Execution {
      const exit = { ...record, error: null, outcome: undefined, isRetried: undefined };
      return { ...record, isRetried: exitRetries.schedule(exit) };
    },

    stop: () => exitRetries.stop(),
  };
}

export type LiveOrders = ReturnType<typeof createLiveOrders>;
