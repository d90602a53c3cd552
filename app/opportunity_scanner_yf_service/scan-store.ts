/** The last successful scan, in memory and on disk so that a restart costs no run. */
import { statSync } from 'node:fs';
import { readTextFileSync, writeJsonFile } from '../platform/files';
import { errorMessage } from '../shared/errors';
import { mentionsRateLimit, type ScannerFilters } from '../shared/scanner';
import { isRecord, readRecord, readText } from '../shared/value-readers';
import { logger } from './config';
import type { ScanEntry, ScannerChildResult } from './types';

export function isRateLimitedEmpty(document: ScannerChildResult): boolean {
  const { data, warnings, stderrTail, error, details } = document;
  const texts = [warnings, stderrTail, error, details].flat().map(readText);
  return Array.isArray(data) && data.length === 0 && texts.some(mentionsRateLimit);
}

export function createScanStore(file: string, defaultLimit: number) {
  let memory: ScanEntry | null = null;

  /** Also accepts the filters of a stored document, which may use the script's spelling. */
  function keyOf(filters: Partial<Record<keyof ScannerFilters | 'minMarketCap', unknown>>): string {
    return JSON.stringify({
      minCap: filters.minCap ?? filters.minMarketCap ?? null,
      minPrice: filters.minPrice ?? null,
      maxPrice: filters.maxPrice ?? null,
      minVolumeRatio: filters.minVolumeRatio ?? 0,
      sortBy: filters.sortBy ?? 'opportunityScore',
      limit: filters.limit ?? defaultLimit,
      candidateLimit: filters.candidateLimit ?? null,
      deepLimit: filters.deepLimit ?? null,
      includeExtended: Boolean(filters.includeExtended),
      symbols: [filters.symbols].flat().map(readText).join(','),
    });
  }

  function readFile(): ScanEntry | null {
    try {
      const stored: unknown = JSON.parse(readTextFileSync(file) ?? 'null');
      if (!isRecord(stored)) return null;
      const document = isRecord(stored['payload']) ? stored['payload'] : stored;
      if (isRateLimitedEmpty(document)) return null;
      const filters = readRecord(document['filters']);
      const key = readText(stored['cacheKey']) || keyOf(filters);
      return { document, key, time: Math.floor(statSync(file).mtimeMs) };
    } catch (error) {
      logger.warn('Failed to read persisted scanner cache:', errorMessage(error, 'unknown'));
      return null;
    }
  }

  return {
    keyOf,

    /** The entry in memory if it is accepted, else the file's. */
    find(accepts: (entry: ScanEntry) => boolean): ScanEntry | null {
      if (memory && accepts(memory)) return memory;
      const stored = readFile();
      if (!stored || !accepts(stored)) return null;
      memory = stored;
      return stored;
    },

    /** A file that can't be written is logged, and doesn't fail the scan. */
    async save(entry: ScanEntry): Promise<void> {
      memory = entry;
      const cachedAt = new Date(entry.time).toISOString();
      try {
        await writeJsonFile(file, { cacheKey: entry.key, cachedAt, payload: entry.document });
      } catch (error) {
        logger.warn('Failed to persist scanner results:', errorMessage(error, 'unknown'));
      }
    },
  };
}
