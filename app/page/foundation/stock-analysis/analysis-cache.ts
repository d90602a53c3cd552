import type { AiProviderId } from '../../../shared/ai-providers';
import type { StockAnalysis } from '../../../shared/stock-analysis';
import { isRecord } from '../../../shared/value-readers';
import type { Language } from '../i18n';
import { listStoredKeys, readStored, removeStored, writeStored } from '../store';

const KEY_PREFIX = 'stock_analyze_cache_v1';
const MAX_SAVED_ANALYSES = 50;

/** The last analysis of a symbol, for when a new one is unavailable. */
export interface StockAnalysisCacheEntry {
  analysis: StockAnalysis;
  generatedAt: string;
  provider: AiProviderId;
  language: Language;
  /** The context that the analysis was based on; the key holds only its hash. */
  contextSignature: string;
  /** The time of the newest bar or price that the analysis used. */
  latestBarTimestamp: string | null;
  /** Epoch milliseconds. */
  cachedAt: number;
}

/** A short non-cryptographic hash, only for cache keys. */
function signatureHash(text: string): string {
  let hash = 5381;
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash, 33) ^ text.charCodeAt(index);
  }
  return (hash >>> 0).toString(36);
}

export function stockAnalysisCacheKey(
  symbol: string,
  provider: AiProviderId,
  language: Language,
  contextSignature: string,
): string {
  const ticker = symbol.trim().toUpperCase();
  const hash = signatureHash(contextSignature);
  return [KEY_PREFIX, ticker, provider, language, hash].join(':');
}

export function readStockAnalysisCache(key: string): StockAnalysisCacheEntry | null {
  const entry = readStored(key);
  if (!isRecord(entry) || !entry['analysis'] || !entry['generatedAt']) return null;
  return typeof entry['cachedAt'] === 'number'
    ? (entry as object as StockAnalysisCacheEntry)
    : null;
}

/** Saves the entry and evicts the oldest beyond the limit. Skips the save if storage is full. */
export function saveStockAnalysisCache(key: string, entry: StockAnalysisCacheEntry): void {
  const others = listStoredKeys(`${KEY_PREFIX}:`)
    .filter((other) => other !== key)
    .map((other) => ({ key: other, cachedAt: readStockAnalysisCache(other)?.cachedAt ?? 0 }))
    .sort((first, second) => second.cachedAt - first.cachedAt);
  for (const old of others.slice(MAX_SAVED_ANALYSES - 1)) removeStored(old.key);
  writeStored(key, entry);
}
