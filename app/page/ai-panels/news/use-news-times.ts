import { useI18n } from '../../foundation/i18n';
import { useMinuteClock } from '../../foundation/layout';
import { formatNewsTimestamp, formatRelativeTime } from './news-texts';

export interface NewsTimes {
  now: number;
  relative: (time: string | null) => string;
  local: (time: string | null) => string;
}

/** Formats news times in the user's language. Re-renders each minute, so that ages advance. */
export function useNewsTimes(): NewsTimes {
  const { t, language } = useI18n();
  const now = useMinuteClock().getTime();
  return {
    now,
    relative: (time) => formatRelativeTime(time, now, t),
    local: (time) => formatNewsTimestamp(time, t, language === 'he' ? 'he-IL' : undefined),
  };
}
