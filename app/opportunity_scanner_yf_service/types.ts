import type { ScannerCacheInfo } from '../shared/scanner';

/** What the script printed. Its members are passed through to the page. */
export type ScannerChildResult = Record<string, unknown>;

export type ScannerAnswer = ScannerChildResult & { cache: ScannerCacheInfo };

export interface CacheEntry {
  document: ScannerChildResult;
  /** Epoch milliseconds. */
  time: number;
}

export interface ScanEntry extends CacheEntry {
  key: string;
}
