/** Response time of GET `/api/realtime-news-feed` with a feed file of 2,000 translated items. */
import path from 'node:path';
import { performance } from 'node:perf_hooks';
import { replaceFileSync } from '../app/platform/files';
import { startServer } from '../tests/helpers/server';

/**
 * The count also serves as the check in the loop: the feed's `total` has to equal it, even though
 * the request asks for 200 items.
 */
const ITEMS = 2000;
/**
 * Has to stay even, because the median is read at index `RUNS / 2`: 30 runs give index 15, while
 * 31 would give 15.5 and print undefined.
 */
const RUNS = 30;

function describeItem(index: number): Record<string, string> {
  // 7919 and 2000 share no factor, so the 2,000 items get distinct minutes in a scattered order.
  // Item 0 falls at midnight on January 1 and item 1 at minute 1919, which is 07:59 on January 2.
  // The file is therefore not sorted by time.
  const time = new Date(Date.UTC(2026, 0, 1) + ((index * 7919) % ITEMS) * 60_000).toISOString();
  const url = `https://news.example/markets/stocks/a-long-address-of-a-story-${index}`;
  // The title and the summary carry their own CSV quotes, with inner quotes doubled, because the
  // rows are later joined with bare commas. Any new value with a comma, quote or line break has to
  // be quoted here too.
  return {
    item_uid: String(index).padStart(24, '0'),
    source_id: `feed_${index % 7}`,
    source_name: 'Markets Wire',
    source_type: 'rss',
    provider: 'feed',
    source_handle: '',
    origin_url: 'https://news.example/markets',
    feed_url: 'https://news.example/markets/rss',
    feed_title: 'Markets Wire: top stories',
    entry_id: url,
    entry_url: url,
    title: '"Stocks rise, as ""soft landing"" hopes grow and yields slip before the jobs report"',
    summary: `"${'Shares rose on Tuesday, led by chip makers. '.repeat(6)}"`,
    title_he: 'המניות עולות והתשואות יורדות לקראת דוח התעסוקה',
    summary_he: 'המניות עלו ביום שלישי בהובלת יצרניות השבבים. '.repeat(3),
    author: 'A. Writer',
    categories: 'Markets|Stocks',
    translation_language: 'he',
    translation_provider: 'codex_cli',
    translated_at_utc: time,
    published_at_utc: time,
    ingested_at_utc: time,
  };
}

const items = Array.from({ length: ITEMS }, (_, index) => describeItem(index));
/**
 * The header and the rows line up because both come from the same object literal, so keys and
 * values have the same order.
 */
const rows = [Object.keys(describeItem(0)), ...items.map((item) => Object.values(item))];
const server = await startServer();
try {
  const file = path.join(server.folder, 'realtime_news/data/news_feed_items.csv');
  replaceFileSync(file, rows.map((row) => row.join(',')).join('\n'));
  const durations: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    const startedAt = performance.now();
    const { body } = await server.call('/api/realtime-news-feed?limit=200');
    durations.push(Math.round(performance.now() - startedAt));
    if ((body as { total?: number }).total !== ITEMS) throw new Error('The listing is incomplete.');
  }
  durations.sort((first, second) => first - second);
  console.log(
    `listing of ${ITEMS} items: median ${durations[RUNS / 2]} ms, slowest ${durations.at(-1)} ms (target 50)`,
  );
} finally {
  await server.stop();
}
