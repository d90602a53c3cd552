/*
 * Formats a briefing's time and word count as short texts, with null for a missing count.
 */
import { MARKET_TIME_ZONE } from '../../../../shared/market-time';
import { isFigure, type Figure } from '../../../foundation/format';
import { formatInstant } from '../parts/formatters';

/** `03/04, 10:04` in Eastern Time, optionally with the year. */
export function formatBriefingTime(time: string | null, year?: 'numeric'): string {
  const digits = '2-digit';
  // The h23 cycle writes midnight as 00, and the fixed locale keeps the month before the day
  // whatever the reader's settings.
  return formatInstant(
    time,
    {
      year,
      month: digits,
      day: digits,
      hour: digits,
      minute: digits,
      hourCycle: 'h23',
      timeZone: MARKET_TIME_ZONE,
    },
    'en-US',
  );
}

export const formatWordCount = (count: Figure): string | null =>
  isFigure(count) ? `${count} words` : null;
