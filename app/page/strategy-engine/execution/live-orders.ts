import { codedText } from '../../../shared/coded-texts';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { waitsForOpen } from '../../../shared/strategy-order-rules';
import type { DeskRecords } from './desk-records';
import type { ExecutionApi } from './execution-api';
import { createExitRetries, wasClosedSince } from './exit-retries';
import type { OrderSender, SendOutcome } from './order-sender';
import { explain, hasNoOrder } from './records';
import { refuse, type Refusal, type RefusalLog } from './refusals';

type Execution = StrategyExecutionRecord;

interface LiveOrdersOptions {
  api: Pick<ExecutionApi, 'readFills'>;
  records: DeskRecords;
  sender: OrderSender;
  refusals: RefusalLog;
  /** Called for an order that another window has sent. */
  followOther: (record: Execution) => void;
  /** Called for an order that the strategy may not send by itself any more. */
  askUser: (record: Execution) => void;
  /** Called when the number of today's orders may have changed. */
  onChange: () => void;
  now: () => number;
}

/** Another order closes these shares, or has closed them. It is reported itself. */
const settledElsewhere = ['ORDER_SENT_BEFORE', 'ALREADY_EXITING', 'NO_POSITION_LEFT'];

/** Sends orders that need no approval, and decides what becomes of those that weren't sent. */
export function createLiveOrders({
  api,
  records,
  sender,
  refusals,
  followOther,
  askUser,
  onChange,
  now,
}: LiveOrdersOptions) {
  const exitRetries = createExitRetries((record) => void retryExit(record), now);

  async function send(record: Execution, recheck?: () => Promise<void>): Promise<void> {
    const sending = sender.send(record, { fallback: 'Failed to submit live order.', recheck });
    onChange();
    const outcome = await sending;
    const { status, payload, account } = outcome.record;
    // Nobody has read the order before it was sent.
    const isHeld = status === 'live_submitted' && waitsForOpen(payload, account?.broker, now());
    if (isHeld && !outcome.record.error) {
      Object.assign(outcome.record, explain([codedText('WAITS_FOR_OPEN')]));
    }
    if (outcome.refusal === 'APPROVAL_NEEDED') {
      exitRetries.cancel(record);
      sender.release(record);
      askUser(record);
    } else if (record.payload.intent === 'exit') settleExit(record, outcome);
    else settleEntry(record, outcome);
    onChange();
  }

  /** Shares that were bought since the position was closed need an exit of their own. */
  async function retryExit(record: Execution): Promise<void> {
    const fills = await api.readFills(record.account).catch(() => []);
    if (!wasClosedSince(record, fills)) return send(record);
    const outcome = { ...record, ...explain([codedText('NO_POSITION_LEFT')]) };
    settleExit(record, { record: outcome, refusal: 'NO_POSITION_LEFT' });
    onChange();
  }

  function settleEntry(record: Execution, { record: outcome, refusal }: SendOutcome): void {
    if (refusal === 'ORDER_SENT_BEFORE') {
      followOther(record);
      return;
    }
    // Whoever stopped the strategy expects no entries.
    if (refusal === 'STRATEGY_NOT_ACTIVE') {
      if (refusals.note(outcome)) records.settle(outcome);
      return;
    }
    refusals.forget(record);
    records.settleAttempt(outcome);
  }

  function settleExit(
    record: Execution,
    { record: outcome, refusal, canRetry }: SendOutcome,
  ): void {
    const card = records.getFailed().find(({ id }) => id === record.id);
    if (refusal && settledElsewhere.includes(refusal)) {
      exitRetries.cancel(record);
      if (refusal === 'ORDER_SENT_BEFORE') followOther(record);
      // Or the next page load would go on trying.
      else if (card?.isRetried) records.settle({ ...outcome, status: 'expired' });
      // Unless this page has asked for it and lost the answer.
      records.dropCard(record);
      return;
    }
    const isRetried = canRetry === true && exitRetries.schedule(record);
    if (!isRetried) exitRetries.cancel(record);
    const hasGivenUp = card?.isRetried === true && !isRetried;
    const isWithout = hasNoOrder(outcome);
    if (!isWithout) refusals.forget(record);
    // A repeated exit fails for the same reason again and again.
    const isKnown = isWithout && !refusals.note(outcome);
    if (!isKnown || hasGivenUp || outcome.isWithdrawn) {
      records.settleAttempt({ ...outcome, isRetried });
    }
  }

  return {
    send,

    /** The strategy may ask for its exit only once, so it is sent when the wait is over. */
    sendExitLater(record: Execution, reason: Refusal): void {
      exitRetries.cancel(record);
      settleExit(record, { record: refuse(record, reason), canRetry: true });
    },

    /** Goes on with an exit that an earlier page load was still trying to send. */
    resumeRetries(record: Execution): Execution {
      if (!record.isRetried) return record;
      const exit = { ...record, error: null, outcome: undefined, isRetried: undefined };
      return { ...record, isRetried: exitRetries.schedule(exit) };
    },

    stop: () => exitRetries.stop(),
  };
}

export type LiveOrders = ReturnType<typeof createLiveOrders>;
