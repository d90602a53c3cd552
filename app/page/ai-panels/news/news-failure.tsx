import { detectTextDirection, isTextKey, useI18n } from '../../foundation/i18n';

interface NewsFailureProps {
  code: string;
  /** In the server's own words. Not shown for a missing browser, since it only repeats the text. */
  reason: string | null;
}

/** What went wrong with the news, and why. */
export function NewsFailure({ code, reason }: NewsFailureProps) {
  const { t } = useI18n();
  const key = `realtimeNews.error.${code}` as const;
  return (
    <>
      {t(isTextKey(key) ? key : 'realtimeNews.error.realtime_news_refresh_failed')}
      {reason && code !== 'x_browser_missing' && (
        <p dir={detectTextDirection(reason)} className="text-xs text-soft">
          {reason}
        </p>
      )}
    </>
  );
}
