import type { BrokerExecution } from '../../../shared/broker-records';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import type { WatchItemSnapshot } from '../context/context-input';
import type { PreLiveRiskLimits } from '../safety/risk-limits';
import type { listRecords } from './desk-view';
import type { ExecutionApi } from './execution-api';
import type { Journal } from './journal';
import type { LogReader } from './log-reader';
import type { SendOrder } from './order-sender';
import type { summarizeToday } from './trades-today';

export interface ExecutionInputs {
  runs: readonly ClientStrategyEvaluation[];
  riskLimits: PreLiveRiskLimits | null;
  /** All that are stored; missing until the server has been asked. */
  strategies?: readonly ClientStrategyDocument[] | undefined;
  /** Today's fills of the account; null if they can't be read. */
  fills: readonly BrokerExecution[] | null;
  /** Returns the newest price that the page knows. Not every strategy still runs where it has asked for an order. */
  findQuote?: (symbol: string) => Pick<WatchItemSnapshot, 'lastPrice' | 'lastUpdate'>;
}

/** What all parts of the desk that decide on orders use. */
export interface DeskParts {
  api: ExecutionApi;
  journal: Journal;
  sendOrder: SendOrder;
  log: LogReader;
  getInputs: () => ExecutionInputs;
  /** Returns the present evaluation of the record's strategy on its symbol. */
  findRun: (record: StrategyExecutionRecord) => ClientStrategyEvaluation | undefined;
  now: () => number;
}

export interface ExecutionView
  extends ReturnType<typeof listRecords>, ReturnType<typeof summarizeToday> {
  executionHistoryLoaded: boolean;
}
