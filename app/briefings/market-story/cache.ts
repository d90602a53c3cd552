/** The latest packs, in memory and in a file, so that a reload or a restart starts no new run. */
import { createHash } from 'node:crypto';
import { readTextFileSync, replaceFileSync } from '../../platform/files';
import { createLogger } from '../../platform/logger';
import type { AiProviderId } from '../../shared/ai-providers';
import { errorMessage } from '../../shared/errors';
import type { MarketStoryFigures, MarketStoryPack } from '../../shared/market-story';
import { isRecord } from '../../shared/value-readers';
import type { Language } from '../../shared/languages';

const MARKET_STORY_CACHE_MAX = 24;
/** Raise it when the context changes its meaning: no stored pack matches by hash any more. */
const MARKET_STORY_CONTEXT_VERSION = 7;

const logger = createLogger('MarketStory');

export interface MarketStoryCacheEntry extends MarketStoryPack {
  writtenFor: MarketStoryFigures;
  newsUpdatedAt: string | null;
  generatedAt: string;
  provider: AiProviderId;
  language: Language;
  contextHash: string;
}

/** The same for contexts that differ only in the order of their keys. */
export function marketStoryContextHash(context: unknown, language: Language): string {
  const json = stableJsonStringify({ context, language, version: MARKET_STORY_CONTEXT_VERSION });
  return createHash('sha1').update(json).digest('hex').slice(0, 16);
}

function stableJsonStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableJsonStringify).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const members = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableJsonStringify(value[key])}`);
  return `{${members.join(',')}}`;
}

/** Reads the file once. A `scope` names trading date, phase, provider and language. */
export function openMarketStoryCache(file: string) {
  /** Oldest first. */
  const entries = loadPersistedMarketStoryCache(file);

  return {
    get: (scope: string, contextHash: string) => entries.get(`${scope}:${contextHash}`),

    getLatest: (scope: string) =>
      [...entries].findLast(([key]) => key.startsWith(`${scope}:`))?.[1],

    add(scope: string, entry: MarketStoryCacheEntry): void {
      const key = `${scope}:${entry.contextHash}`;
      entries.delete(key);
      entries.set(key, entry);
      for (const old of [...entries.keys()].slice(0, -MARKET_STORY_CACHE_MAX)) entries.delete(old);
      try {
        replaceFileSync(file, JSON.stringify({ entries: [...entries] }, null, 2));
      } catch (error) {
        logger.warn('Failed to persist cache:', errorMessage(error, file));
      }
    },
  };
}

function loadPersistedMarketStoryCache(file: string): Map<string, MarketStoryCacheEntry> {
  try {
    const stored: unknown = JSON.parse(readTextFileSync(file) ?? '{}');
    const pairs = isRecord(stored) && Array.isArray(stored['entries']) ? stored['entries'] : [];
    return new Map(pairs.filter(isStoredPair));
  } catch (error) {
    logger.warn('Failed to load persisted cache:', errorMessage(error, file));
    return new Map();
  }
}

function isStoredPair(pair: unknown): pair is [string, MarketStoryCacheEntry] {
  return Array.isArray(pair) && typeof pair[0] === 'string' && isRecord(pair[1]);
}
