import type { BrokerExecution } from '../../../shared/broker-records';
import { AppError } from '../../../shared/errors';
import {
  hasLostTakeProfit,
  obstaclesByCode,
  type ExitObstacle,
  type StopLossState,
} from '../../../shared/position-exits';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { judgeSubmission } from '../../../shared/submitted-orders';
import { isCoolingDown } from '../../../shared/strategy-order-rules';
import { isRecord } from '../../../shared/value-readers';
import { nameAccount } from '../../foundation/api/broker-replies';
import { ApiRequestError } from '../../foundation/api/http-client';
import { requestErrorMessage } from '../../foundation/api/error-texts';
import type { ExecutionApi } from './execution-api';
import { OUTCOME_UNKNOWN } from './failed-orders';
import { createOverlapGuard } from './overlap-guard';
import { executionIdOf, findSentIds, loggedAt } from './records';
import { createSentOrders } from './sent-orders';
import { OtherAccountError } from './strategy-account';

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
  /** Why the order was certainly not sent, if there is a code for it. */
  obstacle?: ExitObstacle;
  /** Whether the server may be asked for the same exit again. It never sends one twice. */
  canRetry?: boolean;
}

function findObstacle(error: unknown): ExitObstacle | undefined {
  if (error instanceof OtherAccountError) return 'otherAccount';
  const body = error instanceof ApiRequestError && isRecord(error.body) ? error.body : {};
  const code = error instanceof AppError ? error.code : body['code'];
  return obstaclesByCode[String(code)];
}

/** What became of a stop-loss that gave way to an exit which then failed. */
const stopLossTexts: Record<StopLossState, string> = {
  kept: '',
  restored: 'The position has its stop-loss back.',
  missing: 'The position may have no stop-loss now.',
};

const LOST_TAKE_PROFIT = 'Its take-profit was cancelled.';

const isUnanswered = (error: unknown) => error instanceof ApiRequestError && error.status === null;

const addSentence = (text: string, sentence: string) =>
  sentence ? `${text.replace(/\.?$/, '.')} ${sentence}` : text;

/** Sends strategy orders, one at a time per strategy and symbol, and counts them. */
export function createOrderSender(api: ExecutionApi, now: () => number) {
  const guard = createOverlapGuard(now);
  const sentOrders = createSentOrders();

  function refuse(
    record: StrategyExecutionRecord,
    reason: string,
    isWithdrawn: boolean,
  ): StrategyExecutionRecord {
    const error = `Order not sent. ${reason}`;
    return { ...record, status: 'error', error, isUnsent: true, isWithdrawn };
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
        throw new Error('The position has changed meanwhile.');
      }
      await api.announce({ ...record, status: 'submitting' });
      isAnnounced = true;
      if (now() - startedAt > MAX_DELAY_MS) throw new Error('It was held up for too long.');
      isSubmitted = true;
      const order = { ...record.payload, account: nameAccount(record.account) };
      const response = await api.submitOrder(order);
      sentOrders.add(record.id, { ...record, response });
      const { isRefused, status, warnings } = judgeSubmission(response.brokerResponse);
      if (isRefused) throw new Error(`Order rejected by broker (status: ${status})`);
      const error = warnings.join(' ') || null;
      return { record: { ...record, status: 'live_submitted', response, error } };
    } catch (error) {
      const reason = requestErrorMessage(error, fallback);
      if (!isSubmitted) {
        return { record: refuse(record, reason, isAnnounced), obstacle: findObstacle(error) };
      }
      const message = isUnanswered(error) ? addSentence(reason, OUTCOME_UNKNOWN) : reason;
      return { record: { ...record, status: 'error', error: message } };
    }
  }

  async function sendExit(
    record: StrategyExecutionRecord,
    { fallback }: SendOptions,
  ): Promise<SendOutcome> {
    const { account, payload } = record;
    if (!account) {
      const reason = 'The account that it was meant for is unknown.';
      return { record: refuse(record, reason, false), obstacle: 'otherAccount' };
    }
    try {
      const reply = await api.closePosition({ ...payload, account, execution: record });
      if (reply.success) {
        const { order } = reply;
        const { quantity } = order.summary;
        const error = judgeSubmission(order.brokerResponse).warnings.join(' ') || null;
        const sent = { ...record, payload: { ...payload, quantity }, response: order, error };
        return { record: { ...sent, status: 'live_submitted' } };
      }
      const { outcome, obstacle, canRetry, wasAnnounced } = reply;
      const protection = addSentence(reply.error, stopLossTexts[reply.stopLoss]);
      const reason = addSentence(protection, hasLostTakeProfit(reply) ? LOST_TAKE_PROFIT : '');
      if (outcome === 'notSent') {
        return { record: refuse(record, reason, wasAnnounced), obstacle, canRetry };
      }
      const error = outcome === 'unknown' ? addSentence(reason, OUTCOME_UNKNOWN) : reason;
      return { record: { ...record, status: 'error', error } };
    } catch (error) {
      const reason = requestErrorMessage(error, fallback);
      const message = isUnanswered(error) ? addSentence(reason, OUTCOME_UNKNOWN) : reason;
      // Asking again is safe: once the server has logged the exit, it refuses a second one.
      return {
        record: { ...record, status: 'error', error: message },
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
      const { isUnsent, response } = outcome.record;
      if (response) sentOrders.add(record.id, outcome.record);
      // Another window may have sent it before.
      if (isUnsent && !wasSent) sentOrders.remove(record.id);
      guard.lock(record, now());
      if (isUnsent && isExit && !outcome.canRetry) guard.allowOthers(record);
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
