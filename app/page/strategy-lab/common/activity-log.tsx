import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { fetchStrategyActivity } from '../../foundation/api';
import { useI18n } from '../../foundation/i18n';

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

  // Scrolls to the newest line, unless the user has scrolled up.
  const box = useRef<HTMLPreElement>(null);
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    if (isAtEnd.current) box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [text]);

  return (
    <pre
      ref={box}
      role="log"
      aria-label={t('strategyLab.log')}
      dir={text ? 'ltr' : undefined}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < 4;
      }}
      className="max-h-40 overflow-y-auto rounded-sm border border-line bg-page px-3 py-2 font-mono text-xs break-words whitespace-pre-wrap text-soft"
    >
      {text === null ? t('strategyLab.logLoading') : text || t('strategyLab.logEmpty')}
    </pre>
  );
}
