import { detectTextDirection, useI18n } from '../../foundation/i18n';
import { newsErrorKey } from './news-texts';

interface NewsFailureProps {
  code: string;
  /** In the server's own words. */
  reason: string | null;
}

/** What went wrong with the news, and why. */
export function NewsFailure({ code, reason }: NewsFailureProps) {
  const { t } = useI18n();
  return (
    <>
      {t(newsErrorKey(code))}
      {reason && (
        <p dir={detectTextDirection(reason)} className="text-xs text-soft">
          {reason}
        </p>
      )}
    </>
  );
}
