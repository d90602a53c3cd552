import type { BrokerExecution } from '../../../shared/broker-records';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyAccount, StrategyExecutionRecord } from '../../../shared/strategy-executions';
import type { PreLiveRiskLimits } from '../safety/risk-limits';

export interface ExecutionInputs {
  runs: readonly ClientStrategyEvaluation[];
  riskLimits: PreLiveRiskLimits | null;
  /** The active account; null while it isn't known. */
  account: StrategyAccount | null;
  /** Today's fills of the account; null while they can't be read. */
  fills: readonly BrokerExecution[] | null;
}

/** An order that waits for the user. */
export interface PendingApproval extends StrategyExecutionRecord {
  /** It was approved while another account was active than the one that it is meant for. */
  isForOtherAccount?: boolean;
}

export interface ExecutionView {
  /** What happened since the page was opened, newest first. */
  records: readonly StrategyExecutionRecord[];
  pendingManualRecords: readonly PendingApproval[];
  /**
   * Orders that failed, drew a warning or have no known outcome, and exits that weren't sent, also
   * those of earlier visits.
   */
  failedRecords: readonly StrategyExecutionRecord[];
  liveTradesToday: number;
  /** Over all client strategies; null while it isn't known. */
  strategyDailyPnlToday: number | null;
  executionHistoryLoaded: boolean;
}
