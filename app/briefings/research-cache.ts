import { resolveRuntimeDataPath } from '../python-runtime';
import { isShareTicker } from '../shared/symbols';

/** Holds a folder per symbol, shared by briefings, descriptions, fundamentals and catalysts. */
export const RESEARCH_CACHE_DIR = resolveRuntimeDataPath('research_cache');

/** The symbol, trimmed and upper-cased, when it is safe as a folder name; else null. */
export function sanitizeResearchSymbol(value: unknown): string | null {
  const symbol = typeof value === 'string' ? value.trim().toUpperCase() : '';
  return isShareTicker(symbol) ? symbol : null;
}
