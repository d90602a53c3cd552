import type { RealtimeNewsFeedItem } from '../../../shared/realtime-news';
import { toMilliseconds } from '../../../shared/value-readers';
import type { Translate } from '../../foundation/i18n';

/** Collapses white space, and cuts the text to at most `maxLength` characters, ellipsis included. */
export function truncateWithEllipsis(text: string, maxLength: number): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length <= maxLength ? line : `${line.slice(0, maxLength - 1).trimEnd()}…`;
}

export function newsSourceLabel({ sourceName, sourceHandle }: RealtimeNewsFeedItem): string {
  return sourceName || sourceHandle || 'Live Feed';
}

/** The local date and time of a news item. */
export function formatNewsTimestamp(time: string | null, t: Translate, locale?: string): string {
  if (!time) return t('realtimeNews.waitingTimestamp');
  const instant = toMilliseconds(time);
  if (instant === null) return t('realtimeNews.invalidDate');
  return new Date(instant).toLocaleString(locale, {
    year: 'numeric',
    month: 'short',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
  });
}

/** Formats a news item's age at `now`, rounded at each unit: 90 seconds gives "2m ago". */
export function formatRelativeTime(time: string | null, now: number, t: Translate): string {
  if (!time) return t('realtimeNews.noTimestamp');
  const instant = toMilliseconds(time);
  if (instant === null) return t('realtimeNews.invalidDate');
  const seconds = Math.round((now - instant) / 1000);
  if (seconds < 60) return t('realtimeNews.justNow');
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return t('realtimeNews.minutesAgo', { count: minutes });
  const hours = Math.round(minutes / 60);
  if (hours < 24) return t('realtimeNews.hoursAgo', { count: hours });
  return t('realtimeNews.daysAgo', { count: Math.round(hours / 24) });
}
