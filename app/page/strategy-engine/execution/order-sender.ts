import type { BrokerExecution } from '../../../shared/broker-records';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { judgeSubmission } from '../../../shared/submitted-orders';
import { ApiRequestError } from '../../foundation/api/http-client';
import { requestErrorMessage } from '../../foundation/api/error-texts';
import { fitExit } from './closing-orders';
import type { ExecutionApi } from './execution-api';
import { OUTCOME_UNKNOWN } from './failed-orders';
import { createOverlapGuard } from './overlap-guard';
import { executionIdOf, loggedAt } from './records';
import { createSentOrders } from './sent-orders';

/** How long a strategy waits on a symbol after each attempt to send an order. */
export const COOLDOWN_MS = 60_000;
/** An order delayed for longer, for example by system sleep, is stale and isn't sent. */
const MAX_DELAY_MS = 15_000;

const UNGUARDED = 'Check your position: its take-profit and stop-loss at the broker may be gone.';

/** Sends strategies' orders, one at a time for each strategy and symbol, and keeps count of them. */
export function createOrderSender(api: ExecutionApi, now: () => number) {
  const guard = createOverlapGuard(now);
  const sentOrders = createSentOrders();

  /** The page's account data may be stale, so the broker is asked again. */
  async function assertPosition(symbol: string, positionSeen: number): Promise<void> {
    const position = await api.readPosition(symbol);
    if (position !== positionSeen) throw new Error('The position has changed meanwhile.');
  }

  return {
    findRefusal: guard.findRefusal,
    countToday: () => sentOrders.countToday(now()),
    sumResultsToday: (fills: readonly BrokerExecution[]) =>
      sentOrders.sumResultsToday(fills, now()),

    /**
     * Returns the order's outcome and never rejects. An entry isn't sent if the position differs
     * from the one that its strategy saw.
     */
    async send(
      record: StrategyExecutionRecord,
      fallback: string,
      positionSeen?: number,
    ): Promise<StrategyExecutionRecord> {
      const startedAt = now();
      const isExit = record.payload.intent === 'exit';
      let isOut = false;
      let isUnguarded = false;
      guard.lock(record, Infinity);
      sentOrders.add(record.id, record);
      try {
        if (!isExit && positionSeen !== undefined) {
          await assertPosition(record.symbol, positionSeen);
        }
        await api.announce({ ...record, status: 'submitting' });
        const payload = isExit
          ? await fitExit(record.payload, api, () => (isUnguarded = true))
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
        return { ...record, payload, status: 'live_submitted', response, error };
      } catch (error) {
        const reason = requestErrorMessage(error, fallback);
        const isUnanswered = isOut && error instanceof ApiRequestError && error.status === null;
        const warnings = [isUnanswered && OUTCOME_UNKNOWN, isUnguarded && UNGUARDED].filter(
          Boolean,
        );
        const message =
          warnings.length > 0 ? [reason.replace(/\.?$/, '.'), ...warnings].join(' ') : reason;
        if (isOut) return { ...record, status: 'error', error: message };
        sentOrders.remove(record.id);
        return { ...record, status: 'error', error: `Order not sent. ${message}` };
      } finally {
        guard.lock(record, now() + COOLDOWN_MS);
      }
    },

    /** Restores the trade count and cooldowns of an earlier page load from the log. */
    takeOver(entries: readonly StrategyExecutionLogEntry[]): void {
      const lastHeard = new Map<string, number>();
      for (const entry of entries) {
        const id = executionIdOf(entry);
        lastHeard.set(id, Math.max(lastHeard.get(id) ?? 0, loggedAt(entry)));
      }
      for (const entry of entries) {
        const id = executionIdOf(entry);
        const { strategyId, strategyName = strategyId, symbol, payload, status, pnl } = entry;
        if (Number.isFinite(pnl)) sentOrders.addClosed(id, entry);
        if (status !== 'submitting' && status !== 'live_submitted') continue;
        sentOrders.add(id, entry);
        const lockedUntil = (lastHeard.get(id) ?? 0) + COOLDOWN_MS;
        if (!symbol || !payload || lockedUntil <= now()) continue;
        const order = { strategyId, strategyName, symbol, payload };
        if (!guard.findRefusal(order)) guard.lock(order, lockedUntil);
      }
    },
  };
}
