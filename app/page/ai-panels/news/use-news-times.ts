import { useI18n } from '../../foundation/i18n';
import { useMinuteClock } from '../../foundation/layout';
import { formatNewsTimestamp, formatRelativeTime } from './news-texts';

export type NewsTimes = ReturnType<typeof useNewsTimes>;

/** Formats news times in the user's language. Re-renders each minute, so that ages advance. */
export function useNewsTimes() {
  const { t, language } = useI18n();
  const now = useMinuteClock().getTime();
  return {
    now,
    relative: (time: string | null) => formatRelativeTime(time, now, t),
    local: (time: string | null) =>
      formatNewsTimestamp(time, t, language === 'he' ? 'he-IL' : undefined),
  };
}
