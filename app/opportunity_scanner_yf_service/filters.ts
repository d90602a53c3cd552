import { SCANNER_SORT_KEYS, type ScannerFilters, type ScannerRow } from '../shared/scanner';
import { normalizeSymbol, replaceSlash } from '../shared/symbols';
import { isRecord, toBooleanFlag, toFiniteNumberOrNull } from '../shared/value-readers';
import { DEFAULT_CANDIDATE_LIMIT, DEFAULT_DEEP_LIMIT, type ScannerConfigDefaults } from './config';

const MAX_CANDIDATE_LIMIT = 250;

/** A comma-joined list of clean symbols, each once. People separate them by blanks, too. */
function normalizeScannerSymbolsParam(value: unknown): string {
  if (typeof value !== 'string') return '';
  const symbols = replaceSlash(value)
    .split(/[\s,;]+/)
    .map(normalizeSymbol);
  return [...new Set(symbols)].filter(Boolean).join(',');
}

export function normalizeScannerSymbolParam(value: unknown): string {
  return normalizeScannerSymbolsParam(value).split(',')[0]!;
}

const toSortKey = (value: unknown) => SCANNER_SORT_KEYS.find((key) => key === value);

/** Never throws: an invalid value falls back to its default. */
export function parseScannerFilters(
  query: Record<string, unknown>,
  defaults: ScannerConfigDefaults,
): ScannerFilters {
  const number = (name: string) => toFiniteNumberOrNull(query[name]);
  const positive = (name: string) => Math.max(number(name) ?? 0, 0);
  const limit = Math.min(Math.floor(positive('limit')) || defaults.limit, defaults.maxLimit);
  const bound = (wanted: number, max: number) => Math.max(limit, Math.min(Math.floor(wanted), max));
  const candidateLimit = bound(
    positive('candidateLimit') ||
      defaults.scannerRows ||
      Math.max(4 * limit, DEFAULT_CANDIDATE_LIMIT),
    MAX_CANDIDATE_LIMIT,
  );
  return {
    minCap: number('minCap'),
    minPrice: number('minPrice'),
    maxPrice: number('maxPrice'),
    minVolumeRatio: positive('minVolumeRatio'),
    sortBy: toSortKey(query['sortBy']) ?? toSortKey(defaults.sortBy) ?? 'opportunityScore',
    limit,
    candidateLimit,
    deepLimit: bound(
      positive('deepLimit') || defaults.deepLimit || Math.max(2 * limit, DEFAULT_DEEP_LIMIT),
      candidateLimit,
    ),
    symbols: normalizeScannerSymbolsParam(query['symbols']),
    forceRefresh: toBooleanFlag(query['forceRefresh']),
    includeExtended: toBooleanFlag(query['includeExtended']),
  };
}

/** Filters, sorts and limits the rows, whether or not the script already did. */
export function applyScannerFilters(rows: unknown[], filters: ScannerFilters): ScannerRow[] {
  const { minCap, minPrice, maxPrice, minVolumeRatio, sortBy, limit } = filters;
  const isUnset = (bound: number | null) => !bound || bound < 0;
  const figure = (row: unknown, name: keyof ScannerRow, whenMissing: number) =>
    toFiniteNumberOrNull((row as ScannerRow)[name]) ?? whenMissing;
  return rows
    .filter((row): row is ScannerRow => isRecord(row))
    .filter(
      (row) =>
        (isUnset(minCap) || figure(row, 'marketCap', Infinity) >= minCap!) &&
        (isUnset(minPrice) || figure(row, 'price', -Infinity) >= minPrice!) &&
        (isUnset(maxPrice) || figure(row, 'price', Infinity) <= maxPrice!) &&
        (isUnset(minVolumeRatio) || figure(row, 'volumeRatio', -Infinity) >= minVolumeRatio),
    )
    .sort((a, b) => figure(b, sortBy, -Infinity) - figure(a, sortBy, -Infinity) || 0)
    .slice(0, limit);
}
