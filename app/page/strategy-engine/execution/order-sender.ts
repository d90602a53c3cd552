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
  /** The message of a failure that has none. */
  fallback: string;
  /** For orders that nobody approved. Runs before anything is sent, and throws to stop the order. */
  recheck?: () => Promise<void>;
}

export interface SendOutcome {
  record: StrategyExecutionRecord;
  /** Why the order was stopped before the log said that it is being sent. */
  obstacle?: unknown;
}

/** Sends strategies' orders, one at a time for each strategy and symbol, and keeps count of them. */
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
      let isOut = false;
      let isUnguarded = false;
      guard.lock(record, null);
      sentOrders.add(record.id, record);
      try {
        const checksEntry = recheck && !isExit;
        if (checksEntry) await recheck();
        // The page's account data may be stale, so the broker is asked again. Last, since the user
        // may switch accounts at any moment.
        const position = await api.readPosition(record.symbol, record.account);
        if (checksEntry && position !== record.position?.quantity) {
          throw new Error('The position has changed meanwhile.');
        }
        await api.announce({ ...record, status: 'submitting' });
        isAnnounced = true;
        const payload = isExit
          ? await fitExit(record, api, now(), () => (isUnguarded = true))
          : record.payload;
        if (now() - startedAt > MAX_DELAY_MS && !isUnguarded) {
          throw new Error('It was held up for too long.');
        }
        isOut = true;
        const response = await api.submitOrder(payload);
        sentOrders.add(record.id, { ...record, response });
        const { isRefused, status, warnings } = judgeSubmission(response.brokerResponse);
        if (isRefused) throw new Error(`Order rejected by broker (status: ${status})`);
        const error = warnings.join(' ') || null;
        return { record: { ...record, payload, status: 'live_submitted', response, error } };
      } catch (error) {
        const reason = requestErrorMessage(error, fallback);
        const isUnanswered = isOut && error instanceof ApiRequestError && error.status === null;
        const warnings = [isUnanswered && OUTCOME_UNKNOWN, isUnguarded && UNGUARDED].filter(
          Boolean,
        );
        const message =
          warnings.length > 0 ? [reason.replace(/\.?$/, '.'), ...warnings].join(' ') : reason;
        if (isOut) return { record: { ...record, status: 'error', error: message } };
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

    /** Takes over the trade count and cooldowns of other page loads and windows from the log. */
    takeOver(entries: readonly StrategyExecutionLogEntry[]): void {
      const lastHeard = new Map<string, number>();
      for (const entry of entries) {
        const id = executionIdOf(entry);
        lastHeard.set(id, Math.max(lastHeard.get(id) ?? 0, loggedAt(entry)));
      }
      const unsent = new Set(entries.filter(({ isUnsent }) => isUnsent).map(executionIdOf));
      for (const entry of entries) {
        const id = executionIdOf(entry);
        const { strategyId, strategyName = strategyId, symbol, payload, position } = entry;
        const { status, pnl } = entry;
        if (Number.isFinite(pnl)) sentOrders.addClosed(id, entry);
        if (status !== 'submitting' && status !== 'live_submitted') continue;
        if (!unsent.has(id)) sentOrders.add(id, entry);
        const endedAt = lastHeard.get(id) ?? 0;
        if (!symbol || !payload || !isCoolingDown(endedAt, now())) continue;
        const order = { strategyId, strategyName, symbol, payload, position };
        if (!guard.findRefusal(order)) guard.lock(order, endedAt);
      }
    },
  };
}
