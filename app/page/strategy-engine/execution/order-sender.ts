import type { BrokerExecution } from '../../../shared/broker-records';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { judgeSubmission } from '../../../shared/submitted-orders';
import { isCoolingDown } from '../../../shared/strategy-order-rules';
import { ApiRequestError } from '../../foundation/api/http-client';
import { requestErrorMessage } from '../../foundation/api/error-texts';
import { fitExit } from './closing-orders';
import type { ExecutionApi } from './execution-api';
import { OUTCOME_UNKNOWN } from './failed-orders';
import { createOverlapGuard } from './overlap-guard';
import { executionIdOf, loggedAt } from './records';
import { createSentOrders } from './sent-orders';

/** An order delayed for longer, for example by system sleep, is stale and isn't sent. */
const MAX_DELAY_MS = 15_000;

const UNGUARDED = 'Check your position: its take-profit and stop-loss at the broker may be gone.';

export interface SendOptions {
  /** Used for an error without a message. */
  fallback: string;
  /** For orders without approval. Runs before anything is sent, and throws to stop the order. */
  recheck?: () => Promise<void>;
}

export interface SendOutcome {
  record: StrategyExecutionRecord;
  /** The error that stopped the order before it was logged as being sent. */
  obstacle?: unknown;
}

/** Sends strategy orders, one at a time per strategy and symbol, and counts them. */
export function createOrderSender(api: ExecutionApi, now: () => number) {
  const guard = createOverlapGuard(now);
  const sentOrders = createSentOrders();

  return {
    findRefusal: guard.findRefusal,
    isExitUnderway: guard.isExitUnderway,
    release: guard.release,
    countToday: (exceptId?: string) => sentOrders.countToday(now(), exceptId),
    sumResultsToday: (fills: readonly BrokerExecution[] | null) =>
      sentOrders.sumResultsToday(fills, now()),

    /** Returns the order's outcome and never rejects. */
    async send(
      record: StrategyExecutionRecord,
      { fallback, recheck }: SendOptions,
    ): Promise<SendOutcome> {
      const startedAt = now();
      const isExit = record.payload.intent === 'exit';
      let isAnnounced = false;
      let isSubmitted = false;
      let hasCancelledExits = false;
      guard.lock(record, null);
      sentOrders.add(record.id, record);
      try {
        const checksEntry = recheck && !isExit;
        if (checksEntry) await recheck();
        // The page's account data may be stale, so the broker is asked again. This comes last,
        // because the user may switch accounts at any moment.
        const position = await api.readPosition(record.symbol, record.account);
        if (checksEntry && position !== record.position?.quantity) {
          throw new Error('The position has changed meanwhile.');
        }
        await api.announce({ ...record, status: 'submitting' });
        isAnnounced = true;
        const payload = isExit
          ? await fitExit(record, api, now(), () => (hasCancelledExits = true))
          : record.payload;
        if (now() - startedAt > MAX_DELAY_MS && !hasCancelledExits) {
          throw new Error('It was held up for too long.');
        }
        isSubmitted = true;
        const response = await api.submitOrder(payload);
        sentOrders.add(record.id, { ...record, response });
        const { isRefused, status, warnings } = judgeSubmission(response.brokerResponse);
        if (isRefused) throw new Error(`Order rejected by broker (status: ${status})`);
        const error = warnings.join(' ') || null;
        return { record: { ...record, payload, status: 'live_submitted', response, error } };
      } catch (error) {
        const reason = requestErrorMessage(error, fallback);
        const isUnanswered =
          isSubmitted && error instanceof ApiRequestError && error.status === null;
        const warnings = [isUnanswered && OUTCOME_UNKNOWN, hasCancelledExits && UNGUARDED].filter(
          Boolean,
        );
        const message =
          warnings.length > 0 ? [reason.replace(/\.?$/, '.'), ...warnings].join(' ') : reason;
        if (isSubmitted) return { record: { ...record, status: 'error', error: message } };
        sentOrders.remove(record.id);
        return {
          record: {
            ...record,
            status: 'error',
            error: `Order not sent. ${message}`,
            isUnsent: true,
          },
          obstacle: isAnnounced ? undefined : error,
        };
      } finally {
        guard.lock(record, now());
      }
    },

    /** Restores the trade count and cooldowns of other page loads and windows from the log. */
    restoreHistory(entries: readonly StrategyExecutionLogEntry[]): void {
      const lastLoggedAt = new Map<string, number>();
      for (const entry of entries) {
        const id = executionIdOf(entry);
        lastLoggedAt.set(id, Math.max(lastLoggedAt.get(id) ?? 0, loggedAt(entry)));
      }
      const unsent = new Set(entries.filter(({ isUnsent }) => isUnsent).map(executionIdOf));
      for (const entry of entries) {
        const id = executionIdOf(entry);
        const { strategyId, strategyName = strategyId, symbol, payload, position } = entry;
        const { status, pnl } = entry;
        if (Number.isFinite(pnl)) sentOrders.addClosed(id, entry);
        if (status !== 'submitting' && status !== 'live_submitted') continue;
        if (!unsent.has(id)) sentOrders.add(id, entry);
        const endedAt = lastLoggedAt.get(id) ?? 0;
        if (!symbol || !payload || !isCoolingDown(endedAt, now())) continue;
        const order = { strategyId, strategyName, symbol, payload, position };
        if (!guard.findRefusal(order)) guard.lock(order, endedAt);
      }
    },
  };
}
