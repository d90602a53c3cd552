import type { RealtimeNewsWorkerRun } from '../shared/realtime-news';
import { runWorker } from './run-worker';

/**
 * Returns the function that runs the worker, one process at a time. A call joins the current run,
 * except that a login waits for a plain refresh to end and then runs, because a refresh doesn't
 * sign in.
 */
export function createRealtimeNewsRefresh(timeoutMs: number) {
  let refresh: Promise<RealtimeNewsWorkerRun> | null = null;
  let login: Promise<RealtimeNewsWorkerRun> | null = null;

  return function runRealtimeNewsFeedRefresh({ manualLogin = false } = {}) {
    const run = () => runWorker({ manualLogin, timeoutMs });
    if (manualLogin) {
      return (login ??= (refresh?.then(run, run) ?? run()).finally(() => (login = null)));
    }
    return refresh ?? login ?? (refresh = run().finally(() => (refresh = null)));
  };
}
