import { useEffect } from 'react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { fetchDeployments } from '../../foundation/api';
import { translateCodedText, translateStarter, useI18n } from '../../foundation/i18n';
import { reloadPendingSignals } from '../../foundation/live';
import { showBellEntries } from '../../foundation/notifications';
import { createStore, useStore } from '../../foundation/store';

const POLL_MS = 15_000;

/** The active strategies, and stopped ones that need attention. Null until the first load. */
const store = createStore<{ deployments: PythonStrategyMeta[] | null }>({ deployments: null });

export const useDeployments = () => useStore(store, ({ deployments }) => deployments);

let requestCount = 0;
/** The request that brought the displayed list. */
let shownRequest = 0;

/** A failed refresh keeps the previous list. */
export async function refreshDeployments(): Promise<void> {
  const request = ++requestCount;
  const deployments = await fetchDeployments().catch(() => null);
  // A slow server may reply after the next poll has begun: only a newer list outdates this one.
  if (!deployments || request < shownRequest) return;
  shownRequest = request;
  store.set({ deployments });
}

/** Call it after a change to a strategy: the server may have dropped its pending signal. */
export function reloadStrategies(): Promise<void> {
  reloadPendingSignals();
  return refreshDeployments();
}

/** Keeps the list current, and shows in the bell what is wrong with the strategies. */
export function useDeploymentUpdates(): void {
  const { t } = useI18n();
  const deployments = useDeployments();

  useEffect(() => {
    const refresh = () => void refreshDeployments();
    refresh();
    const timer = setInterval(refresh, POLL_MS);
    window.addEventListener('focus', refresh);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', refresh);
    };
  }, []);

  useEffect(() => {
    const entries = (deployments ?? []).flatMap(({ id, name, problem }) =>
      problem
        ? {
            id,
            title: translateStarter(t, name),
            text: translateCodedText(t, problem),
            path: '/watchlist',
          }
        : [],
    );
    showBellEntries('lab', entries);
  }, [t, deployments]);
}
