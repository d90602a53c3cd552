import type { BrokerPosition } from '../../../../app/shared/broker-records';
import type { ClientStrategyEvaluation } from '../../../../app/shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../../app/shared/strategy-executions';

/** What a user sees and can do in one window. */
export interface Screen {
  listPositions: () => readonly BrokerPosition[];
  listRuns: () => readonly ClientStrategyEvaluation[];
  /** The strategies' orders of this visit, newest first. */
  listRecords: () => readonly StrategyExecutionRecord[];
  /** Those whose card asks for approval. */
  listApprovals: () => readonly StrategyExecutionRecord[];
  /** Those whose card says that they have failed. */
  listFailures: () => readonly StrategyExecutionRecord[];
  approve: (id: string) => void;
  reject: (id: string) => void;
}

export interface ScreenOptions {
  /** While nobody looks, the page follows only what strategies need. */
  isWatched: boolean;
}
