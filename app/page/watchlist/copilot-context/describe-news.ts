/*
 * Selects the news recent enough to send and tells how many items were left out as stale. An
 * item's age comes from its publication time or, without one, from its time of ingestion. Fresh
 * items keep the order of the feed, and the first eight are sent.
 */
import type { RealtimeNewsFeedItem } from '../../../shared/realtime-news';
import { toMilliseconds } from '../../../shared/value-readers';
import type { NewsState } from '../desk/states';

const FRESH_HOURS = 24;
const MAX_ITEMS = 8;

const timeOf = ({ publishedAtUtc, ingestedAtUtc }: RealtimeNewsFeedItem) =>
  toMilliseconds(publishedAtUtc || ingestedAtUtc);

/** Returns the news of the last day, with the brief only if there are any. */
export function describeNews(
  { items, brief, updatedAt }: Pick<NewsState, 'items' | 'brief' | 'updatedAt'>,
  now: number,
) {
  // 24 hours are 86,400,000 ms; an item of exactly that age still counts as fresh.
  const oldest = now - FRESH_HOURS * 3_600_000;
  // An item without a readable time counts as infinitely old and is therefore omitted.
  const fresh = items.filter((item) => (timeOf(item) ?? -Infinity) >= oldest);
  // Uses stale items too. The length check below is needed because `Math.max` of nothing is
  // -Infinity, which `toISOString` rejects with an exception.
  const times = items.map(timeOf).filter((time) => time !== null);
  return {
    updatedAt,
    latestItemAt: times.length > 0 ? new Date(Math.max(...times)).toISOString() : null,
    freshnessWindowHours: FRESH_HOURS,
    omittedStaleItemCount: items.length - fresh.length,
    brief: fresh.length > 0 ? brief : null,
    items: fresh.slice(0, MAX_ITEMS).map((item) => ({
      id: item.itemUid,
      sourceName: item.sourceName,
      provider: item.provider,
      title: item.title,
      titleHe: item.titleHe,
      summary: item.summary,
      summaryHe: item.summaryHe,
      publishedAtUtc: item.publishedAtUtc,
      ingestedAtUtc: item.ingestedAtUtc,
      url: item.entryUrl || item.originUrl || null,
    })),
  };
}
