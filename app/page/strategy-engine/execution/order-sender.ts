import type { BrokerExecution } from '../../../shared/broker-records';
import { textOfReply, type FailedOutcome } from '../../../shared/api';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import { AppError, outcomeOf } from '../../../shared/errors';
import { describeLostExits } from '../../../shared/position-exits';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { judgeSubmission } from '../../../shared/submitted-orders';
import { isCoolingDown } from '../../../shared/strategy-order-rules';
import { nameAccount } from '../../foundation/api/broker-replies';
import { ApiRequestError } from '../../foundation/api/http-client';
import { orderErrorText, requestErrorText } from '../../foundation/api/error-texts';
import type { ExecutionApi } from './execution-api';
import { createOverlapGuard } from './overlap-guard';
import { executionIdOf, explain, findSentIds, hasNoOrder, loggedAt } from './records';
import { createSentOrders } from './sent-orders';
import { OtherAccountError } from '../strategy-account';

/** An entry delayed for longer, for example by system sleep, is stale and isn't sent. */
const MAX_DELAY_MS = 15_000;

export interface SendOptions {
  /** Used for an error without a message. */
  fallback: string;
  /** For entries without approval. Runs before anything is sent, and throws to stop the order. */
  recheck?: () => Promise<void>;
}

export interface SendOutcome {
  record: StrategyExecutionRecord;
  /** The code of the reason for which there is certainly no order. */
  refusal?: string | undefined;
  /** Whether the server may be asked for the same exit again. It never sends one twice. */
  canRetry?: boolean;
}

const notSent = codedText('ORDER_NOT_SENT');

const findRefusal = (error: unknown, { code }: CodedText) =>
  error instanceof OtherAccountError ? 'OTHER_ACCOUNT' : code;

const isUnanswered = (error: unknown) => error instanceof ApiRequestError && error.status === null;

/** Sends strategy orders, one at a time per strategy and symbol, and counts them. */
export function createOrderSender(api: ExecutionApi, now: () => number) {
  const guard = createOverlapGuard(now);
  const sentOrders = createSentOrders();

  function fail(
    record: StrategyExecutionRecord,
    outcome: FailedOutcome,
    reasons: readonly CodedText[],
    isWithdrawn = false,
  ): StrategyExecutionRecord {
    const explanation = explain(outcome === 'notSent' ? [notSent, ...reasons] : reasons);
    return { ...record, status: 'error', outcome, ...explanation, isWithdrawn };
  }

  async function sendEntry(
    record: StrategyExecutionRecord,
    { fallback, recheck }: SendOptions,
  ): Promise<SendOutcome> {
    const startedAt = now();
    let isAnnounced = false;
    let isSubmitted = false;
    try {
      await recheck?.();
      // The page's account data may be stale, so the broker is asked again. This comes last,
      // because the user may switch accounts at any moment.
      const position = await api.readPosition(record.symbol, record.account);
      if (recheck && position !== record.position?.quantity) {
        throw new AppError(codedText('POSITION_CHANGED'));
      }
      await api.announce({ ...record, status: 'submitting' });
      isAnnounced = true;
      if (now() - startedAt > MAX_DELAY_MS) throw new AppError(codedText('HELD_UP_TOO_LONG'));
      isSubmitted = true;
      const order = { ...record.payload, account: nameAccount(record.account) };
      const response = await api.submitOrder(order);
      sentOrders.add(record.id, { ...record, response });
      const { isRefused, status, warnings } = judgeSubmission(response.brokerResponse);
      if (isRefused) throw new AppError(codedText('ORDER_REJECTED', { status }));
      const sent = { ...record, status: 'live_submitted' as const, response };
      return { record: { ...sent, ...explain(warnings) } };
    } catch (error) {
      const outcome = isSubmitted ? outcomeOf(error) : 'notSent';
      if (outcome === 'unknown') {
        return { record: fail(record, outcome, [orderErrorText(error, fallback)]) };
      }
      const reason = requestErrorText(error, fallback);
      const refusal = findRefusal(error, reason);
      return { record: fail(record, outcome, [reason], isAnnounced), refusal };
    }
  }

  async function sendExit(
    record: StrategyExecutionRecord,
    { fallback }: SendOptions,
  ): Promise<SendOutcome> {
    const { account, payload } = record;
    if (!account) {
      const reason = codedText('ACCOUNT_UNKNOWN');
      return { record: fail(record, 'notSent', [reason]), refusal: 'OTHER_ACCOUNT' };
    }
    try {
      const reply = await api.closePosition({ ...payload, account, execution: record });
      if (reply.success) {
        const { order } = reply;
        const { quantity } = order.summary;
        const { warnings } = judgeSubmission(order.brokerResponse);
        const sent = { ...record, payload: { ...payload, quantity }, response: order };
        return { record: { ...sent, status: 'live_submitted', ...explain(warnings) } };
      }
      const { outcome, code: refusal, wasAnnounced } = reply;
      const reasons = [textOfReply(reply), ...describeLostExits(reply)];
      const canRetry = outcome === 'notSent';
      const failed = fail(record, outcome, reasons, canRetry && wasAnnounced);
      return outcome === 'unknown' ? { record: failed } : { record: failed, refusal, canRetry };
    } catch (error) {
      // Asking again is safe: once the server has logged the exit, it refuses a second one.
      return {
        record: fail(record, outcomeOf(error), [orderErrorText(error, fallback)]),
        canRetry: isUnanswered(error),
      };
    }
  }

  return {
    findRefusal: guard.findRefusal,
    isExitUnderway: guard.isExitUnderway,
    release: guard.release,
    countToday: (exceptId?: string) => sentOrders.countToday(now(), exceptId),
    sumResultsToday: (fills: readonly BrokerExecution[] | null) =>
      sentOrders.sumResultsToday(fills, now()),

    /** Returns the order's outcome and never rejects. */
    async send(record: StrategyExecutionRecord, options: SendOptions): Promise<SendOutcome> {
      guard.lock(record, null);
      const wasSent = sentOrders.has(record.id);
      sentOrders.add(record.id, record);
      const isExit = record.payload.intent === 'exit';
      const outcome = await (isExit ? sendExit : sendEntry)(record, options);
      const { response } = outcome.record;
      const isWithout = hasNoOrder(outcome.record);
      if (response) sentOrders.add(record.id, outcome.record);
      // Another window may have sent it before.
      if (isWithout && !wasSent) sentOrders.remove(record.id);
      guard.lock(record, now());
      if (isWithout && isExit && !outcome.canRetry) guard.allowOthers(record);
      return outcome;
    },

    /** Restores the trade count and cooldowns of other page loads and windows from the log. */
    restoreHistory(entries: readonly StrategyExecutionLogEntry[]): void {
      const lastLoggedAt = new Map<string, number>();
      for (const entry of entries) {
        const id = executionIdOf(entry);
        lastLoggedAt.set(id, Math.max(lastLoggedAt.get(id) ?? 0, loggedAt(entry)));
      }
      const sentIds = findSentIds(entries);
      for (const entry of entries) {
        const id = executionIdOf(entry);
        const { strategyId, strategyName = strategyId, symbol, payload, position } = entry;
        const { status, pnl } = entry;
        if (Number.isFinite(pnl)) sentOrders.addClosed(id, entry);
        if (status !== 'submitting' && status !== 'live_submitted') continue;
        if (sentIds.has(id)) sentOrders.add(id, entry);
        const endedAt = lastLoggedAt.get(id) ?? 0;
        if (!symbol || !payload || !isCoolingDown(endedAt, now())) continue;
        const order = { strategyId, strategyName, symbol, payload, position };
        if (!guard.findRefusal(order)) guard.lock(order, endedAt);
      }
    },
  };
}

export type OrderSender = ReturnType<typeof createOrderSender>;
