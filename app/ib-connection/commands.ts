/** Commands of the persistent IB service and their replies. */
import type { FailedOutcome } from '../shared/api';
import type { TextValues } from '../shared/coded-texts';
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
  get_account: { success: true; accountId: string };
  /** A read-only Gateway tells the account, but no orders. */
  read_account: {
    success: true;
    account: Unstamped<AccountSnapshot>;
    trades: Unstamped<DailyTradesSnapshot> | IbServiceFailure;
  };
  /** Fills since `sinceTime` (ISO 8601; null for all of the last days), minus `overlapSeconds`. */
  get_executions_since: { success: true; executions: BrokerExecution[]; count: number };
  submit_manual_order: Required<Pick<BrokerSubmitResult, 'success' | 'orders' | 'warnings'>>;
  cancel_order: { success: true; status: 'Cancelled' | 'PendingCancel' };
  modify_order: { success: true; order: BrokerOrder };
}

/** The Gateway rejected the command, or there is no connection to it. */
export interface IbServiceFailure {
  success: false;
  error: string;
  /** For an error of the service's own: what other languages need. */
  code?: string;
  values?: TextValues;
  /** IB's number of the error; null for one without. */
  ibCode: number | null;
  outcome: FailedOutcome;
}

/**
 * Sends a command once, starting the service if it isn't running. A rejection resolves with
 * `success: false`. The promise rejects on a timeout (15 s by default) or when the service exits.
 */
export type SendIbServiceCommand = <Action extends keyof IbServiceAnswers>(
  action: Action,
  parameters?: Record<string, unknown>,
  timeoutMs?: number,
) => Promise<IbServiceAnswers[Action] | IbServiceFailure>;
