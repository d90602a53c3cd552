import { useEffect, useMemo, useState } from 'react';
import { codedText } from '../../../shared/coded-texts';
import type {
  ClientStrategyEvaluation,
  StrategyProblem,
} from '../../../shared/strategy-evaluations';
import {
  copilotAlertToStrategyDocument,
  showAlertProblems,
  type CopilotAlert,
} from '../../foundation/copilot';
import { useI18n } from '../../foundation/i18n';
import { claim, useStore } from '../../foundation/store';
import {
  findProblem,
  openStateMemory,
  planStrategies,
  useClientStrategyEvaluations,
} from '../../strategy-engine';
import type { Desk } from '../desk/desk';
import { toSignalSide, type SignalEvent } from '../strategies/signal-events';
import { useSymbolContexts } from '../strategies/use-symbol-contexts';
import { describeFiring, markAlertFired, type FiredFields } from './fire-alert';
import { notifyAlertFired } from './notify-alert-fired';
import { useAlertNotifications } from './use-alert-notifications';
import { useAlertSound } from './use-alert-sound';

const noSymbols: readonly string[] = [];

/** Evaluates the user's active alerts on live data and fires each once. */
export function useAlerts(desk: Desk, addSignal: (...event: SignalEvent) => void): void {
  const { t } = useI18n();
  const alerts = useStore(desk.strategies, (state) => state.alerts);
  const watched = useMemo(
    () =>
      alerts
        .filter(({ status }) => status === 'active')
        .map((alert) => ({ alert, document: copilotAlertToStrategyDocument(alert) })),
    [alerts],
  );
  const plans = useMemo(() => planStrategies(watched.map(({ document }) => document)), [watched]);
  const symbols = useMemo(
    () => [...new Set(plans.flatMap((plan) => plan.symbols))].sort(),
    [plans],
  );
  const contexts = useSymbolContexts(desk, symbols, noSymbols);
  const [options] = useState(() => {
    return { memory: openStateMemory('copilot_alert'), runsEachMinute: true };
  });
  const runs = useClientStrategyEvaluations(contexts, plans, options);

  const interrupted = useStore(desk.strategies, ({ strategyBars }) =>
    symbols.filter((symbol) => strategyBars[symbol]?.['1 min']?.isInterrupted).join(),
  );

  useEffect(() => {
    /** During an outage, an alert is still evaluated, but never on a new price. */
    const findOutage = ({ symbol }: CopilotAlert): StrategyProblem | null =>
      interrupted.split(',').includes(symbol)
        ? { kind: 'waiting', reason: codedText('PRICE_OUTDATED', { symbol }) }
        : null;
    const problems = watched.flatMap(({ alert, document }) => {
      const run = runs.find(({ strategy }) => strategy.id === document.id);
      const problem = (run && findProblem(run)) ?? findOutage(alert);
      return problem ? [[alert.id, problem] as const] : [];
    });
    showAlertProblems(Object.fromEntries(problems));
  }, [runs, watched, interrupted]);

  const { playAlertSound } = useAlertNotifications({
    audioEnabled: true,
    browserNotificationsEnabled: false,
  });
  const playSoundOf = useAlertSound(playAlertSound);
  /** Alerts that this window has fired, including those that couldn't be stored. */
  const [firings] = useState(() => new Map<string, FiredFields>());
  useEffect(() => {
    async function fire(run: ClientStrategyEvaluation): Promise<void> {
      const alert = watched.find(({ document }) => document.id === run.strategy.id)?.alert;
      const firing = alert && !firings.has(alert.id) && describeFiring(run, alert);
      // All open windows match on the same price; only the one that claims the alert notifies.
      if (!firing || !(await claim(`copilot-alert ${alert.id}`))) return;
      const fired = markAlertFired(alert.id, firing);
      if (!fired) return;
      firings.set(fired.id, firing);
      addSignal(fired.symbol, toSignalSide(run.report?.result.signal), 'COPILOT_ALERT', {
        entry: fired.firedPrice ?? undefined,
        vwap: run.context.vwap ?? undefined,
        source: 'COPILOT_ALERT',
        strategyId: run.strategy.id,
        strategyName: fired.title,
        alertId: fired.id,
        summary: fired.firedSummary ?? fired.triggerSummary,
        dedupeKey: `copilot-alert:${fired.id}`,
      });
      notifyAlertFired(fired, () => void playSoundOf(fired.id), t);
    }
    for (const run of runs) void fire(run);
  }, [runs, watched, firings, addSignal, playSoundOf, t]);

  useEffect(() => {
    // Another window, storing its own alert at the same time, may have reset this one to active.
    for (const { alert } of watched) {
      const firing = firings.get(alert.id);
      if (firing) markAlertFired(alert.id, firing);
    }
  }, [watched, firings]);
}
