import { detectTextDirection, isTextKey, texts, useI18n } from '../../foundation/i18n';

interface NewsFailureProps {
  code: string;
  /** In the server's own words. */
  reason: string | null;
}

/** What went wrong with the news, and why. */
export function NewsFailure({ code, reason }: NewsFailureProps) {
  const { t } = useI18n();
  const wanted = `realtimeNews.error.${code}` as const;
  const key = isTextKey(wanted) ? wanted : 'realtimeNews.error.realtime_news_refresh_failed';
  return (
    <>
      {t(key)}
      {reason && reason !== texts[key].en && (
        <p dir={detectTextDirection(reason)} className="text-xs text-soft">
          {reason}
        </p>
      )}
    </>
  );
}
