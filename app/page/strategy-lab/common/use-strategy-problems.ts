import { useCallback } from 'react';
import { fetchDeployments } from '../../foundation/api';
import { translateCodedText, useI18n } from '../../foundation/i18n';
import { showBellEntries } from '../../foundation/notifications';
import { useRefresh } from './use-refresh';

const POLL_MS = 30_000;

/** Lists in the bell what keeps active strategies from their work. */
export function useStrategyProblems(): void {
  const { t } = useI18n();
  const refresh = useCallback(async () => {
    // A failed refresh keeps the previous list.
    const deployments = await fetchDeployments().catch(() => null);
    const entries = deployments?.flatMap(({ id, name, problem }) =>
      problem ? { id, title: name, text: translateCodedText(t, problem), path: '/watchlist' } : [],
    );
    if (entries) showBellEntries('lab', entries);
  }, [t]);
  useRefresh(refresh, POLL_MS);
}
