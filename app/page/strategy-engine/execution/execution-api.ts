import { isSameAccount } from '../../../shared/account-names';
import type { BrokerExecution, OrderId } from '../../../shared/broker-records';
import { wholePosition } from '../../../shared/exit-cover';
import type { ManualOrderReply } from '../../../shared/manual-orders';
import type { PositionExitReply, PositionExitRequest } from '../../../shared/position-exits';
import type {
  StrategyAccount,
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
  StrategyOrderIntent,
} from '../../../shared/strategy-executions';
import { isSameSymbol, normalizeSymbol } from '../../../shared/symbols';
import {
  apiHttp,
  cancelOrder,
  closePosition,
  fetchDailyTrades,
  fetchPositions,
  fetchStrategyExecutions,
  postStrategyExecution,
  tradingApi,
} from '../../foundation/api';
import { nameAccount } from '../../foundation/api/broker-replies';
import { OtherAccountError, readStrategyAccount, type AccountSource } from '../strategy-account';

/** The server calls that order execution needs. */
export interface ExecutionApi {
  /** The newest lines of the log, newest first, at most `limit`. */
  loadHistory(limit: number): Promise<StrategyExecutionLogEntry[]>;
  /** Appends to the log. Never rejects: the page keeps the record either way. */
  log(record: StrategyExecutionRecord): Promise<void>;
  /**
   * Logs on the server that an entry is about to be sent. Rejects if that fails or if the
   * evaluation already produced an order; the entry must not be sent then.
   */
  announce(record: StrategyExecutionRecord): Promise<void>;
  submitOrder(order: StrategyOrderIntent): Promise<ManualOrderReply>;
  /** Rejects if the order may still fill. */
  cancelOrder(orderId: OrderId, account: StrategyAccount | null): Promise<unknown>;
  /** Logs and sends an exit. The server decides how much there is to close. */
  closePosition(exit: PositionExitRequest): Promise<PositionExitReply>;
  /**
   * Returns the broker's current position in whole shares; negative is short. Rejects with an
   * `OtherAccountError` unless the account is the active one.
   */
  readPosition(symbol: string, account: StrategyAccount | null): Promise<number>;
  /** Returns the account's fills of today. Rejects like `readPosition`. */
  readFills(account: StrategyAccount | null): Promise<BrokerExecution[]>;
}

const ANNOUNCE_TIMEOUT_MS = 10_000;

function assertAccount(active: AccountSource, account: StrategyAccount | null): void {
  if (!isSameAccount(active, account)) throw new OtherAccountError(readStrategyAccount(active));
}

export const executionApi: ExecutionApi = {
  loadHistory: (limit) => fetchStrategyExecutions(undefined, limit),
  log: postStrategyExecution,
  announce: (record) =>
    apiHttp.post('/api/client-strategy-executions', record, { timeoutMs: ANNOUNCE_TIMEOUT_MS }),
  submitOrder: tradingApi.submitManualOrder,
  cancelOrder: (orderId, account) => cancelOrder(orderId, nameAccount(account)),
  closePosition,
  async readPosition(symbol, account) {
    const active = await fetchPositions({ forceRefresh: true });
    assertAccount(active, account);
    const isMeant = (held: { symbol: string }) =>
      isSameSymbol(normalizeSymbol(held.symbol), normalizeSymbol(symbol));
    return wholePosition(active.positions.find(isMeant)?.position ?? 0);
  },
  async readFills(account) {
    const active = await fetchDailyTrades({ forceRefresh: true });
    assertAccount(active, account);
    return active.executions;
  },
};
