import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { executionApi } from './execution-api';
import { createExecutionDesk } from './execution-desk';
import type { ExecutionInputs } from './types';

/** Turns strategy matches into approvals and orders while the component is mounted. */
export function useClientStrategyExecution(inputs: ExecutionInputs) {
  const [desk] = useState(() => createExecutionDesk(executionApi));
  useEffect(() => desk.open(), [desk]);
  // The desk compares them itself.
  useEffect(() => desk.update(inputs));
  const view = useSyncExternalStore(desk.subscribe, desk.getView);
  return useMemo(() => {
    const { approveRecord, rejectRecord, consumePreparedRecord, findLastAccount } = desk;
    return { ...view, approveRecord, rejectRecord, consumePreparedRecord, findLastAccount };
  }, [desk, view]);
}

/** The orders of strategies, and the user's answers to them. */
export type StrategyOrders = ReturnType<typeof useClientStrategyExecution>;
