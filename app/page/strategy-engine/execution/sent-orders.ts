/** What strategies' orders have done today, as the limits on trades and losses count it. */
import type { BrokerExecution } from '../../../shared/broker-records';
import { etDateOf } from '../../../shared/market-time';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';

interface SentOrder {
  createdAt: string | undefined;
  /** Names it among the broker's fills. */
  orderRef: string | null | undefined;
}

/** Interactive Brokers' names of an order's exits end like this; other brokers repeat the order's. */
const exitEndings = ['', '-TP', '-SL'];

const sumOf = (results: readonly (number | null | undefined)[]) =>
  results.reduce<number>((sum, result) => sum + (result ?? 0), 0);

export function createSentOrders() {
  const orders = new Map<string, SentOrder>();
  /** Trades whose result somebody has told. Each has several lines in the log, but counts once. */
  const closed = new Map<string, StrategyExecutionLogEntry>();

  return {
    /**
     * Whatever came of it: an order whose answer was lost, or came as a failure, may stand at the
     * broker all the same.
     */
    add(id: string, { createdAt, payload, response }: Partial<StrategyExecutionRecord>): void {
      orders.set(id, { createdAt, orderRef: response?.orderRef ?? payload?.orderRef });
    },

    /** For an order that didn't go out after all. */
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

    /** The broker's fills count for the orders whose result nobody has told. */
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
