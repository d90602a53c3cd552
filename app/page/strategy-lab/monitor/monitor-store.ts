import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { fetchDeployments, postStrategyUndeploy, requestErrorText } from '../../foundation/api';
import { reloadPendingSignals } from '../../foundation/live';
import { createStore } from '../../foundation/store';
import { runOnce, type RunOutcome } from '../common/run-once';

interface MonitorState {
  /** Null until the first load. */
  deployments: PythonStrategyMeta[] | null;
  /** The strategy whose run or deactivation is pending. */
  runningId: string | null;
  /** The strategy whose deactivation awaits confirmation. */
  confirmingId: string | null;
  logOpenId: string | null;
  /** By strategy id. */
  runResults: ReadonlyMap<string, RunOutcome>;
}

export function createMonitor() {
  const store = createStore<MonitorState>({
    deployments: null,
    runningId: null,
    confirmingId: null,
    logOpenId: null,
    runResults: new Map(),
  });

  function showResult(id: string, outcome: RunOutcome): void {
    store.set(({ runResults }) => ({ runResults: new Map(runResults).set(id, outcome) }));
  }

  /** A failed refresh keeps the previous list. */
  async function refresh(): Promise<void> {
    const deployments = await fetchDeployments().catch(() => null);
    if (deployments) store.set({ deployments });
  }

  async function run(id: string): Promise<void> {
    store.set({ runningId: id });
    showResult(id, await runOnce(id));
    await refresh();
    store.set({ runningId: null });
  }

  async function deactivate(id: string): Promise<void> {
    store.set({ runningId: id });
    try {
      await postStrategyUndeploy(id);
      reloadPendingSignals();
      store.set({ confirmingId: null });
      await refresh();
    } catch (error) {
      showResult(id, { error: requestErrorText(error, 'Undeploy failed.') });
    }
    store.set({ runningId: null });
  }

  return { store, refresh, run, deactivate };
}

export type Monitor = ReturnType<typeof createMonitor>;
