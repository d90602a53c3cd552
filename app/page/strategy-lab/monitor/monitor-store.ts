import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { postStrategyUndeploy, requestErrorText } from '../../foundation/api';
import { createStore } from '../../foundation/store';
import { moveHere } from '../common/deploy-here';
import { refreshDeployments, reloadStrategies } from '../common/deployments';
import { runOnce, type RunOutcome } from '../common/run-once';

interface MonitorState {
  /** The strategy whose run or deactivation is pending. */
  runningId: string | null;
  /** The strategy whose deactivation awaits confirmation. */
  confirmingId: string | null;
  logOpenId: string | null;
  /** By strategy id. */
  runResults: ReadonlyMap<string, RunOutcome | undefined>;
}

export function createMonitor() {
  const store = createStore<MonitorState>({
    runningId: null,
    confirmingId: null,
    logOpenId: null,
    runResults: new Map(),
  });

  function showResult(id: string, outcome?: RunOutcome): void {
    store.set(({ runResults }) => ({ runResults: new Map(runResults).set(id, outcome) }));
  }

  async function run(id: string): Promise<void> {
    store.set({ runningId: id });
    showResult(id, await runOnce(id));
    await refreshDeployments();
    store.set({ runningId: null });
  }

  async function change(id: string, changing: Promise<unknown>, failure: string): Promise<void> {
    store.set({ runningId: id });
    // It may be the error of an earlier attempt.
    showResult(id);
    try {
      await changing;
      // The user may have asked to stop another one meanwhile.
      store.set(({ confirmingId }) => ({
        confirmingId: confirmingId === id ? null : confirmingId,
      }));
      await reloadStrategies();
    } catch (error) {
      showResult(id, { error: requestErrorText(error, failure) });
    }
    store.set({ runningId: null });
  }

  return {
    store,
    run,
    deactivate: (id: string) => change(id, postStrategyUndeploy(id), 'Undeploy failed.'),
    moveHere: (strategy: PythonStrategyMeta) =>
      change(strategy.id, moveHere(strategy), 'Deploy failed.'),
  };
}

export type Monitor = ReturnType<typeof createMonitor>;
