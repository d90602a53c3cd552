import { useEffect, useMemo, useState } from 'react';
import { isSameAccount } from '../../../shared/account-names';
import { resolveRunScopeSymbols } from '../../../shared/run-scope';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { normalizeSymbolList } from '../../../shared/symbols';
import { useStore } from '../../foundation/store';
import {
  useClientStrategyEvaluations,
  useClientStrategyExecution,
  usePreLiveRiskLimits,
} from '../../strategy-engine';
import type { Desk } from '../desk/desk';
import type { BrokerState } from '../desk/states';
import { describeExecution, describeMatch, type SignalEvent } from './signal-events';
import { useSymbolContexts } from './use-symbol-contexts';

function useStrategyRuns(desk: Desk): ClientStrategyEvaluation[] {
  const documents = useStore(desk.strategies, (state) => state.documents);
  const watchlistSymbols = useStore(desk.list, (state) => state.symbols);
  const selectedSymbol = useStore(desk.list, (state) => state.selectedSymbol);
  const scope = useMemo(
    () => ({ watchlistSymbols, selectedSymbol }),
    [watchlistSymbols, selectedSymbol],
  );
  // A strategy for the selected symbol doesn't run without a selection; it must not run on the
  // symbols of the others.
  const runnable = useMemo(
    () =>
      documents.filter(
        (document) =>
          document.status === 'active' && resolveRunScopeSymbols(document, scope).length > 0,
      ),
    [documents, scope],
  );
  // The engine drops what unlisted strategies remember, and a paused one may continue.
  const listed = useMemo(
    () =>
      documents.filter((document) => document.status !== 'active' || runnable.includes(document)),
    [documents, runnable],
  );
  const symbols = useMemo(
    () => [...new Set(runnable.flatMap((document) => resolveRunScopeSymbols(document, scope)))],
    [runnable, scope],
  );
  const contextSymbols = useMemo(
    () => normalizeSymbolList(runnable.flatMap((document) => document.contextSymbols ?? [])),
    [runnable],
  );
  const contexts = useSymbolContexts(desk, symbols, contextSymbols);
  return useClientStrategyEvaluations(contexts, listed, scope);
}

/**
 * Returns today's fills of the active account. Null after a failed load or a change of account: the
 * last ones say nothing about today.
 */
const readFills = ({ account, trades, tradesError }: BrokerState) =>
  trades && tradesError === null && isSameAccount(trades, account) ? trades.executions : null;

/**
 * Runs the user's strategies, and turns their matches into approvals and orders. Logs each match
 * and each step of an order once.
 */
export function useStrategies(desk: Desk, addSignal: (...event: SignalEvent) => void) {
  const runs = useStrategyRuns(desk);
  const riskLimits = usePreLiveRiskLimits();
  const fills = useStore(desk.broker, readFills);
  const execution = useClientStrategyExecution({ runs, riskLimits, fills });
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
    }
  }, [runs, records, logged, addSignal]);

  return execution;
}
