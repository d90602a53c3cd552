/** What can be asked of the service that holds the connections to IB Gateway, and what it answers. */
import type {
  AccountSnapshot,
  BrokerExecution,
  BrokerMeta,
  BrokerOrder,
  BrokerSubmitResult,
  DailyTradesSnapshot,
} from '../shared/broker-records';

type Unstamped<Reply> = Omit<Reply, keyof BrokerMeta>;

export interface IbServiceAnswers {
  ping: { success: true; connected: boolean };
  get_positions: Unstamped<AccountSnapshot>;
  get_orders: Unstamped<DailyTradesSnapshot>;
  get_daily_trades: Unstamped<DailyTradesSnapshot>;
  /** Since `sinceTime` (ISO 8601, or null for the whole day), less `overlapSeconds`. */
  get_executions_since: { success: true; executions: BrokerExecution[]; count: number };
  submit_manual_order: Unstamped<BrokerSubmitResult>;
  cancel_order: { success: true; orderId: number; status: string; message: string };
  modify_order: { success: true; orderId: number; order: BrokerOrder; message: string };
}

/** The Gateway refused, or there is no connection to it. */
export interface IbServiceFailure {
  success: false;
  error: string;
  /** IB's own number of what it refused; null for a fault of the connection. */
  code: number | null;
}

/**
 * Sends a command once, and starts the service when it doesn't run. A refusal is an answer; it fails
 * when there is none: after the time-out (15 s without one), or when the service ends.
 */
export type SendIbServiceCommand = <Action extends keyof IbServiceAnswers>(
  action: Action,
  parameters?: Record<string, unknown>,
  timeoutMs?: number,
) => Promise<IbServiceAnswers[Action] | IbServiceFailure>;
