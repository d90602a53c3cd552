/*
 * Loads and saves the scan criteria, and converts them to the query of a scan. Stored values are
 * checked field by field, so one bad field doesn't discard the others.
 */
import { SCANNER_SORT_KEYS } from '../../../shared/scanner';
import { readRecord, toAmountOrNull } from '../../../shared/value-readers';
import { readStored, writeStored } from '../../foundation/store';
import type { ScanCriteria } from './types';

const criteriaKey = 'stock_scanner_settings';

/** Missing or invalid fields get their defaults. */
export function loadCriteria(): ScanCriteria {
  const value = readStored(criteriaKey);
  // Read as a record first, so that the fields below can be checked one by one.
  const stored = readRecord(value);
  return {
    minMarketCap: toAmountOrNull(stored.minMarketCap) ?? 10_000_000_000,
    minPrice: toAmountOrNull(stored.minPrice) ?? 5,
    maxPrice: toAmountOrNull(stored.maxPrice) ?? 10_000,
    sortBy: SCANNER_SORT_KEYS.find((key) => key === stored.sortBy) ?? 'opportunityScore',
    symbols: typeof stored.symbols === 'string' ? stored.symbols : '',
    minVolumeRatio: toAmountOrNull(stored.minVolumeRatio) ?? undefined,
  };
}

export const saveCriteria = (criteria: ScanCriteria): void =>
  void writeStored(criteriaKey, criteria);

export function toScanQuery({
  minMarketCap,
  minPrice,
  maxPrice,
  minVolumeRatio,
  sortBy,
  symbols,
}: ScanCriteria) {
  // `minMarketCap` is sent as `minCap`, and spaces around the symbols are dropped.
  return {
    minCap: minMarketCap,
    minPrice,
    maxPrice,
    minVolumeRatio,
    sortBy,
    symbols: symbols.trim(),
  };
}

/**
 * Compares the queries, not the raw criteria, so ` ABC ` and `ABC` are the same scan. Comparing as
 * text works because `toScanQuery` builds its fields in a fixed order.
 */
export const isSameScan = (first: ScanCriteria, second: ScanCriteria): boolean =>
  JSON.stringify(toScanQuery(first)) === JSON.stringify(toScanQuery(second));
