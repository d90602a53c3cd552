/** Today's trade count and P&L of strategy orders, for the daily risk limits. */
import type { BrokerExecution } from '../../../shared/broker-records';
import { etDateOf } from '../../../shared/market-time';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';

interface SentOrder {
  createdAt: string | undefined;
  /** Identifies the order among the broker's fills. */
  orderRef: string | null | undefined;
}

/** IB appends these to the references of bracket exits; other brokers repeat the entry's. */
const exitEndings = ['', '-TP', '-SL'];

const sumOf = (results: readonly (number | null | undefined)[]) =>
  results.reduce<number>((sum, result) => sum + (result ?? 0), 0);

export function createSentOrders() {
  const orders = new Map<string, SentOrder>();
  /** Trades with a logged P&L. Each has several lines in the log, but counts once. */
  const closed = new Map<string, StrategyExecutionLogEntry>();

  return {
    /**
     * Counts whatever the outcome: an order whose response was lost or an error may still be open
     * at the broker.
     */
    add(id: string, { createdAt, payload, response }: Partial<StrategyExecutionRecord>): void {
      orders.set(id, { createdAt, orderRef: response?.orderRef ?? payload?.orderRef });
    },

    /** For an order that was never sent. */
    remove(id: string): void {
      orders.delete(id);
    },

    addClosed(id: string, entry: StrategyExecutionLogEntry): void {
      closed.set(id, entry);
    },

    countToday(now: number): number {
      const today = etDateOf(now);
      return [...orders.values()].filter(({ createdAt }) => etDateOf(createdAt) === today).length;
    },

    /** Returns the daily P&L. Orders without a logged P&L use that of the broker's fills. */
    sumResultsToday(fills: readonly BrokerExecution[], now: number): number {
      const today = etDateOf(now);
      const openRefs = new Set(
        [...orders]
          .filter(([id, { orderRef }]) => orderRef && !closed.has(id))
          .flatMap(([, { orderRef }]) => exitEndings.map((ending) => `${orderRef}${ending}`)),
      );
      const ofTrades = [...closed.values()]
        .filter(({ closedAt, createdAt }) => etDateOf(closedAt ?? createdAt) === today)
        .map(({ pnl }) => pnl);
      const ofFills = fills
        .filter((fill) => openRefs.has(fill.orderRef ?? '') && etDateOf(fill.execTime) === today)
        .map(({ realizedPnL }) => realizedPnL);
      return sumOf(ofTrades) + sumOf(ofFills);
    },
  };
}
