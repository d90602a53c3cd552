import { useEffect, useMemo, useState } from 'react';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { normalizeSymbolList } from '../../../shared/symbols';
import { useStore } from '../../foundation/store';
import {
  useClientStrategyEvaluations,
  useClientStrategyExecution,
  usePreLiveRiskLimits,
} from '../../strategy-engine';
import type { Desk } from '../desk/desk';
import { notePractice } from './real-money';
import { describeExecution, describeMatch, type SignalEvent } from './signal-events';
import { readFills, readQuote } from './symbol-contexts';
import { useStrategyPlans } from './use-strategy-plans';
import { useSymbolContexts } from './use-symbol-contexts';

function useStrategyRuns(desk: Desk): ClientStrategyEvaluation[] {
  const plans = useStrategyPlans(desk);
  const running = useMemo(() => plans.filter(({ symbols }) => symbols.length > 0), [plans]);
  const symbols = useMemo(() => [...new Set(running.flatMap((plan) => plan.symbols))], [running]);
  const contextSymbols = useMemo(
    () => normalizeSymbolList(running.flatMap(({ strategy }) => strategy.contextSymbols ?? [])),
    [running],
  );
  const contexts = useSymbolContexts(desk, symbols, contextSymbols);
  return useClientStrategyEvaluations(contexts, plans, { memory: desk.strategyMemory });
}

/**
 * Runs the user's strategies, and turns their matches into approvals and orders. Logs each match
 * and each step of an order once.
 */
export function useStrategies(desk: Desk, addSignal: (...event: SignalEvent) => void) {
  const runs = useStrategyRuns(desk);
  const riskLimits = usePreLiveRiskLimits();
  const fills = useStore(desk.broker, readFills);
  const strategies = useStore(desk.strategies, ({ documents, isPulled }) =>
    isPulled ? documents : undefined,
  );
  const execution = useClientStrategyExecution({
    runs,
    riskLimits,
    fills,
    strategies,
    findQuote: (symbol) => readQuote(desk, symbol),
  });
  const { records } = execution;

  useEffect(() => desk.strategies.set({ runs }), [desk, runs]);

  /** Reports and records already logged. The log itself keeps too few signals to tell. */
  const [logged] = useState(() => new WeakSet<object>());
  useEffect(() => {
    function isNew(subject: object): boolean {
      const isKnown = logged.has(subject);
      logged.add(subject);
      return !isKnown;
    }
    for (const run of runs) {
      if (run.report && isNew(run.report))
        describeMatch(run).forEach((event) => addSignal(...event));
    }
    for (const record of records.toReversed()) {
      // Still being sent: only the outcome is logged.
      if (record.status === 'submitting' || !isNew(record)) continue;
      const context = runs.find((run) => run.context.symbol === record.symbol)?.context;
      addSignal(...describeExecution(record, context?.vwap));
      notePractice(record);
    }
  }, [desk, runs, records, logged, addSignal]);

  return execution;
}
