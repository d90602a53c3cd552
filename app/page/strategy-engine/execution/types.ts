import type { BrokerExecution } from '../../../shared/broker-records';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import type { PreLiveRiskLimits } from '../safety/risk-limits';
import type { ExecutionApi } from './execution-api';
import type { Journal } from './journal';
import type { LogReader } from './log-reader';
import type { SendOrder } from './order-sender';

export interface ExecutionInputs {
  runs: readonly ClientStrategyEvaluation[];
  riskLimits: PreLiveRiskLimits | null;
  /** All that are stored; missing until the server has been asked. */
  strategies?: readonly ClientStrategyDocument[] | undefined;
  /** Today's fills of the account; null if they can't be read. */
  fills: readonly BrokerExecution[] | null;
}

/** What all parts of the desk that decide on orders use. */
export interface DeskParts {
  api: ExecutionApi;
  journal: Journal;
  sendOrder: SendOrder;
  log: LogReader;
  now: () => number;
}

export interface ExecutionView {
  /** Records since the page was opened, newest first. */
  records: readonly StrategyExecutionRecord[];
  pendingManualRecords: readonly StrategyExecutionRecord[];
  /**
   * Orders that failed, have a warning or no known outcome, and exits that weren't sent, including
   * those of earlier page loads.
   */
  failedRecords: readonly StrategyExecutionRecord[];
  /** Today's orders that nobody has approved: the newest of each strategy and symbol. */
  sentRecords: readonly StrategyExecutionRecord[];
  liveTradesToday: number;
  /** Of all client strategies; null while unknown. */
  strategyDailyPnlToday: number | null;
  executionHistoryLoaded: boolean;
}
