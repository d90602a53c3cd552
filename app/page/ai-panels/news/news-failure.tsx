import { detectTextDirection, isTextKey, useI18n } from '../../foundation/i18n';

interface NewsFailureProps {
  code: string;
  /** In the server's own words. */
  reason: string | null;
}

/** What went wrong with the news, and why. */
export function NewsFailure({ code, reason }: NewsFailureProps) {
  const { t } = useI18n();
  const key = `realtimeNews.error.${code}` as const;
  return (
    <>
      {t(isTextKey(key) ? key : 'realtimeNews.error.realtime_news_refresh_failed')}
      {reason && (
        <p dir={detectTextDirection(reason)} className="text-xs text-soft">
          {reason}
        </p>
      )}
    </>
  );
}
