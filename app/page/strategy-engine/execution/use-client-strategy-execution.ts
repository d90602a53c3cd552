import { useEffect, useState, useSyncExternalStore } from 'react';
import type { BrokerExecution } from '../../../shared/broker-records';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { PreLiveRiskLimits } from '../safety/risk-limits';
import { executionApi } from './execution-api';
import { createExecutionDesk } from './execution-desk';

const noFills: readonly BrokerExecution[] = [];

export interface ClientStrategyExecutionOptions {
  runs: readonly ClientStrategyEvaluation[];
  /** Null blocks automatic trading. */
  riskLimits: PreLiveRiskLimits | null;
  /** Today's fills at the broker; their P&L counts against the daily loss limit. */
  fills?: readonly BrokerExecution[];
}

/** Makes approvals and orders of the strategies' matches for as long as the screen is open. */
export function useClientStrategyExecution({
  runs,
  riskLimits,
  fills = noFills,
}: ClientStrategyExecutionOptions) {
  const [desk] = useState(() => createExecutionDesk(executionApi));
  useEffect(() => desk.open(), [desk]);
  useEffect(() => desk.follow({ runs, riskLimits, fills }), [desk, runs, riskLimits, fills]);
  const view = useSyncExternalStore(desk.subscribe, desk.getView);
  const { approveRecord, rejectRecord, consumePreparedRecord } = desk;
  return { ...view, approveRecord, rejectRecord, consumePreparedRecord };
}
