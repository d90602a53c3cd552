/** Reads what the news worker has written. */
import { existsSync, readFileSync } from 'node:fs';
import { readJsonRecordSync } from '../platform/files';
import { clamp } from '../shared/clamp';
import type {
  RealtimeNewsFeedBrief,
  RealtimeNewsFeedRequest,
  RealtimeNewsFeedItem,
} from '../shared/realtime-news';
import { toAmountOrNull, toMilliseconds } from '../shared/value-readers';
import {
  NEWS_FILES,
  REALTIME_NEWS_FEED_DEFAULT_LIMIT,
  REALTIME_NEWS_FEED_MAX_LIMIT,
} from './config';
import { parseCsvRows, type CsvRow } from './csv';

export interface RealtimeNewsFeedListing {
  csvPath: string;
  /** When the newest item of any source was ingested. */
  updatedAt: string | null;
  /** After the source filter, before the limit. */
  total: number;
  /** Newest first. */
  items: RealtimeNewsFeedItem[];
}

export const textOrNull = (value: unknown) => (typeof value === 'string' && value ? value : null);

export const countOrZero = (value: unknown) => toAmountOrNull(value) ?? 0;

interface Feed {
  /** Newest first. */
  rows: CsvRow[];
  updatedAt: string | null;
}

function parseFeed(text: string): Feed {
  const rows = parseCsvRows(text);
  return {
    rows: rows
      .map((row) => ({ row, time: toMilliseconds(row('published_at_utc')) ?? -Infinity }))
      .sort((first, second) => second.time - first.time || 0)
      .map(({ row }) => row),
    updatedAt: findLatestTime(rows.map((row) => row('ingested_at_utc'))),
  };
}

let lastRead: { bytes: Buffer; feed: Feed } | undefined;

/** Parsing and sorting take far longer than reading, so they are skipped for the same bytes. */
function readFeed(): Feed {
  if (!existsSync(NEWS_FILES.items)) return { rows: [], updatedAt: null };
  const bytes = readFileSync(NEWS_FILES.items);
  if (!lastRead?.bytes.equals(bytes)) lastRead = { bytes, feed: parseFeed(bytes.toString()) };
  return lastRead.feed;
}

/** Lists the newest items. Without a feed file there are none; an unreadable one throws. */
export function readRealtimeNewsFeedItems({
  limit,
  sourceId,
}: RealtimeNewsFeedRequest = {}): RealtimeNewsFeedListing {
  const { rows, updatedAt } = readFeed();
  const matches = sourceId ? rows.filter((row) => row('source_id') === sourceId) : rows;
  return {
    csvPath: NEWS_FILES.items,
    updatedAt,
    total: matches.length,
    items: matches.slice(0, clampFeedLimit(limit)).map(toItem),
  };
}

export function clampFeedLimit(limit: number | undefined): number {
  const wanted = limit || REALTIME_NEWS_FEED_DEFAULT_LIMIT;
  return clamp(wanted, 1, REALTIME_NEWS_FEED_MAX_LIMIT);
}

export function findLatestTime(times: readonly (string | null)[]): string | null {
  let latest: string | null = null;
  let latestMs = -Infinity;
  for (const time of times) {
    const milliseconds = toMilliseconds(time) ?? -Infinity;
    if (milliseconds > latestMs) [latest, latestMs] = [time, milliseconds];
  }
  return latest;
}

function toItem(read: CsvRow): RealtimeNewsFeedItem {
  return {
    itemUid: read('item_uid'),
    sourceId: read('source_id'),
    sourceName: read('source_name'),
    sourceType: read('source_type'),
    provider: read('provider'),
    sourceHandle: read('source_handle'),
    originUrl: read('origin_url'),
    feedUrl: read('feed_url'),
    feedTitle: read('feed_title'),
    entryId: read('entry_id'),
    entryUrl: read('entry_url'),
    title: read('title'),
    summary: read('summary'),
    titleHe: read('title_he'),
    summaryHe: read('summary_he'),
    author: read('author'),
    categories: read('categories')
      .split('|')
      .map((category) => category.trim())
      .filter(Boolean),
    translationLanguage: read('translation_language'),
    translationProvider: read('translation_provider'),
    translatedAtUtc: read('translated_at_utc') || null,
    publishedAtUtc: read('published_at_utc') || null,
    ingestedAtUtc: read('ingested_at_utc') || null,
  };
}

/** The AI brief of the latest items, or null when there is no readable one. */
export function readRealtimeNewsFeedBrief(): RealtimeNewsFeedBrief | null {
  const brief = readJsonRecordSync(NEWS_FILES.brief);
  if (!brief) return null;
  return {
    generatedAtUtc: textOrNull(brief['generated_at_utc']),
    provider: textOrNull(brief['provider']) ?? 'gemini_cli',
    model: textOrNull(brief['model']),
    latestPerFeed: toAmountOrNull(brief['latest_per_feed']) ?? 5,
    sourceCount: countOrZero(brief['source_count']),
    itemCount: countOrZero(brief['item_count']),
    overviewMarkdown: textOrNull(brief['overview_markdown']) ?? '',
    overviewMarkdownHe: textOrNull(brief['overview_markdown_he']) ?? '',
  };
}
