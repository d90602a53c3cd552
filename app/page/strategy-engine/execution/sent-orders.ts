/** Today's trade count and P&L of strategy orders, for the daily risk limits. */
import type { BrokerExecution } from '../../../shared/broker-records';
import { etDateOf } from '../../../shared/market-time';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { computeFillResult } from './fill-result';

export type SentOrder = Pick<StrategyExecutionLogEntry, 'createdAt' | 'payload' | 'position'> & {
  /** Identifies the order among the broker's fills. */
  orderRef: string | null | undefined;
};

/** IB appends these to the references of bracket exits; other brokers repeat the entry's. */
const exitEndings = ['', '-TP', '-SL'];

const sumOf = (results: readonly (number | null | undefined)[]) =>
  results.reduce<number>((sum, result) => sum + (result ?? 0), 0);

export function createSentOrders() {
  const orders = new Map<string, SentOrder>();
  /** Trades with a logged P&L, by execution: each has several lines in the log, but counts once. */
  const closed = new Map<string, StrategyExecutionLogEntry>();

  return {
    /**
     * Adds an order whatever its outcome: after an error or a lost response it may still be open at
     * the broker.
     */
    add(id: string, order: Partial<StrategyExecutionRecord>): void {
      const { createdAt, payload, position, response } = order;
      const orderRef = response?.orderRef ?? payload?.orderRef;
      orders.set(id, { createdAt, payload, position, orderRef });
    },

    has: (id: string) => orders.has(id),

    /** For an order that was never sent. */
    remove(id: string): void {
      orders.delete(id);
    },

    addClosed(id: string, entry: StrategyExecutionLogEntry): void {
      closed.set(id, entry);
    },

    /** `exceptId` excludes the order that is being checked. */
    countToday(now: number, exceptId?: string): number {
      const today = etDateOf(now);
      return [...orders].filter(
        ([id, { createdAt }]) => id !== exceptId && etDateOf(createdAt) === today,
      ).length;
    },

    /**
     * Returns the daily P&L, or null while it is unknown. Orders without a logged P&L use that of
     * the broker's fills; `fills` is null if they couldn't be read.
     */
    sumResultsToday(fills: readonly BrokerExecution[] | null, now: number): number | null {
      if (!fills) return null;
      const today = etDateOf(now);
      const openOrders = new Map(
        [...orders]
          .filter(([id, { orderRef }]) => orderRef && !closed.has(id))
          .flatMap(([, order]) =>
            exitEndings.map((ending) => [`${order.orderRef}${ending}`, order] as const),
          ),
      );
      const ofTrades = [...closed.values()]
        .filter(({ closedAt, createdAt }) => etDateOf(closedAt ?? createdAt) === today)
        .map(({ pnl }) => pnl);
      const ofFills = fills
        .filter((fill) => openOrders.has(fill.orderRef ?? '') && etDateOf(fill.execTime) === today)
        .map((fill) => {
          const order = openOrders.get(fill.orderRef ?? '')!;
          return fill.realizedPnL ?? computeFillResult(fill, order, fills);
        });
      return ofFills.includes(null) ? null : sumOf(ofTrades) + sumOf(ofFills);
    },
  };
}
