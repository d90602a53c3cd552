import type { ManualOrderReply } from '../../../shared/manual-orders';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
  StrategyOrderIntent,
} from '../../../shared/strategy-executions';
import {
  apiHttp,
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
}

const ANNOUNCE_LIMIT_MS = 10_000;

export const executionApi: ExecutionApi = {
  loadHistory: (limit) => fetchStrategyExecutions(undefined, limit),
  log: postStrategyExecution,
  announce: (record) =>
    apiHttp.post('/api/client-strategy-executions', record, { timeoutMs: ANNOUNCE_LIMIT_MS }),
  submitOrder: tradingApi.submitManualOrder,
};
