import type { BrokerActionResult, BrokerOrder, OrderId } from '../../../shared/broker-records';
import type { ManualOrderReply } from '../../../shared/manual-orders';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
  StrategyOrderIntent,
} from '../../../shared/strategy-executions';
import { isSameSymbol, normalizeSymbol } from '../../../shared/symbols';
import {
  apiHttp,
  fetchDailyTrades,
  fetchPositions,
  fetchStrategyExecutions,
  postStrategyExecution,
  tradingApi,
} from '../../foundation/api';

/** What the executions need of the server. */
export interface ExecutionApi {
  /** The newest lines of the log, newest first, at most `limit`. */
  loadHistory(limit: number): Promise<StrategyExecutionLogEntry[]>;
  /** Adds a line to the log. Never fails: the record stays on the page all the same. */
  log(record: StrategyExecutionRecord): Promise<void>;
  /**
   * Has the server write down that an order goes out. Fails when it didn't, or when an order of the
   * same evaluation has gone out before; then this one must not.
   */
  announce(record: StrategyExecutionRecord): Promise<void>;
  submitOrder(order: StrategyOrderIntent): Promise<ManualOrderReply>;
  /** As the broker tells it now, in shares; below 0 is short. */
  readPosition(symbol: string): Promise<number>;
  readOpenOrders(symbol: string): Promise<BrokerOrder[]>;
  cancelOrder(orderId: OrderId): Promise<unknown>;
}

const ANNOUNCE_LIMIT_MS = 10_000;

const isOf = (symbol: string) => (one: { symbol: string }) =>
  isSameSymbol(normalizeSymbol(one.symbol), normalizeSymbol(symbol));

export const executionApi: ExecutionApi = {
  loadHistory: (limit) => fetchStrategyExecutions(undefined, limit),
  log: postStrategyExecution,
  announce: (record) =>
    apiHttp.post('/api/client-strategy-executions', record, { timeoutMs: ANNOUNCE_LIMIT_MS }),
  submitOrder: tradingApi.submitManualOrder,
  readPosition: async (symbol) =>
    (await fetchPositions({ forceRefresh: true })).positions.find(isOf(symbol))?.position ?? 0,
  readOpenOrders: async (symbol) =>
    (await fetchDailyTrades({ forceRefresh: true })).openOrders.filter(isOf(symbol)),
  cancelOrder: (orderId) =>
    apiHttp.post<BrokerActionResult>(`/api/orders/${encodeURIComponent(orderId)}/cancel`),
};
