import { useEffect } from 'react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { fetchDeployments } from '../../foundation/api';
import { translateCodedText, useI18n } from '../../foundation/i18n';
import { showBellEntries } from '../../foundation/notifications';
import { createStore, useStore } from '../../foundation/store';
import { strategiesChanged } from './events';

const POLL_MS = 15_000;

/** The active strategies, and stopped ones that need attention. Null until the first load. */
const store = createStore<{ deployments: PythonStrategyMeta[] | null }>({ deployments: null });

export const useDeployments = () => useStore(store, ({ deployments }) => deployments);

/** A failed refresh keeps the previous list. */
export async function refreshDeployments(): Promise<void> {
  const deployments = await fetchDeployments().catch(() => null);
  if (deployments) store.set({ deployments });
}

/** Keeps the list current, and shows in the bell what is wrong with the strategies. */
export function useDeploymentUpdates(): void {
  const { t } = useI18n();
  const deployments = useDeployments();

  useEffect(() => {
    const refresh = () => void refreshDeployments();
    refresh();
    const timer = setInterval(refresh, POLL_MS);
    const events = ['focus', strategiesChanged];
    for (const name of events) window.addEventListener(name, refresh);
    return () => {
      clearInterval(timer);
      for (const name of events) window.removeEventListener(name, refresh);
    };
  }, []);

  useEffect(() => {
    const entries = (deployments ?? []).flatMap(({ id, name, problem }) =>
      problem ? { id, title: name, text: translateCodedText(t, problem), path: '/watchlist' } : [],
    );
    showBellEntries('lab', entries);
  }, [t, deployments]);
}
