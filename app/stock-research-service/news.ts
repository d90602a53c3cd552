import type { ResearchSnapshot } from '../shared/research-snapshots';
import type { ResearchServices } from './types';

const SEARCHED_ITEMS = 200;
const MAX_ITEMS = 12;
const MAX_SHORT_SYMBOL_LENGTH = 2;

/** A whole word. "A" or "IT" are words too, so short symbols count only as $F, NYSE: F or (F). */
export function buildSymbolPattern(symbol: string): RegExp {
  const literal = symbol.replaceAll('.', '\\.');
  const wordEnd = '(?![\\p{L}\\p{N}])';
  if (symbol.length > MAX_SHORT_SYMBOL_LENGTH) {
    return new RegExp(`(?<![\\p{L}\\p{N}])${literal}${wordEnd}`, 'iu');
  }
  // After a colon and a blank only behind an exchange: not "Markets: A bad day".
  return new RegExp(
    `(?:[$:]|(?:\\([\\w ]+|NYSE|NASDAQ|Nasdaq): )${literal}${wordEnd}|\\(${literal}\\)`,
    'u',
  );
}

export function getResearchNewsItems(
  { readRealtimeNewsFeedItems }: ResearchServices,
  symbol: string,
): ResearchSnapshot['news'] {
  const { updatedAt, items } = readRealtimeNewsFeedItems({ limit: SEARCHED_ITEMS });
  const pattern = buildSymbolPattern(symbol);
  return {
    updatedAt,
    items: items
      .filter(({ title, summary, categories }) =>
        pattern.test([title, summary, ...categories].join(' ')),
      )
      .slice(0, MAX_ITEMS)
      .map((item) => ({
        title: item.title,
        summary: item.summary,
        source: item.sourceName || item.sourceHandle || item.provider,
        url: item.entryUrl || item.originUrl,
        publishedAt: item.publishedAtUtc,
        sourceType: item.sourceType || 'news',
      })),
  };
}
