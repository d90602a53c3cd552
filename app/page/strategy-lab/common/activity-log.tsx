import { useEffect, useState } from 'react';
import { fetchStrategyActivity } from '../../foundation/api';
import { useI18n } from '../../foundation/i18n';
import { LogBox } from './log-box';

interface ActivityLogProps {
  strategyId: string;
  /** The poll interval; if absent, the log is read once. */
  pollMs?: number;
  /** A new value reloads the log. */
  reloadKey?: number;
}

/** A strategy's activity log. A failed load keeps the previous text. */
export function ActivityLog({ strategyId, pollMs, reloadKey }: ActivityLogProps) {
  const { t } = useI18n();
  const [text, setText] = useState<string | null>(null);

  useEffect(() => {
    let isCurrent = true;
    const refreshActivityLog = async () => {
      const activity = await fetchStrategyActivity(strategyId).catch(() => null);
      if (isCurrent) setText((previous) => activity?.trim() ?? previous ?? '');
    };
    void refreshActivityLog();
    const timer = pollMs ? setInterval(() => void refreshActivityLog(), pollMs) : undefined;
    return () => {
      isCurrent = false;
      clearInterval(timer);
    };
  }, [strategyId, pollMs, reloadKey]);

  return (
    <LogBox
      label={t('strategyLab.log')}
      text={text}
      placeholder={t(text === null ? 'strategyLab.logLoading' : 'strategyLab.logEmpty')}
    />
  );
}
