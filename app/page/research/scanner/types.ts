import type { ScannerRow, ScannerSortKey } from '../../../shared/scanner';

export interface ScanResult extends ScannerRow {
  /** Set once the row's detail has been merged into it. */
  extendedDataLoaded?: boolean;
}

/** The universe and sort order of a scan. */
export interface ScanCriteria {
  /** In dollars; 0 for any. */
  minMarketCap: number;
  minPrice: number;
  maxPrice: number;
  sortBy: ScannerSortKey;
  /** Comma-separated; empty for the whole market. */
  symbols: string;
  /** Has no control; a stored value is passed on. */
  minVolumeRatio?: number;
}

/** Filters the displayed rows, without a new scan. */
export interface RefineFilters {
  signal: 'ALL' | 'BULLISH' | 'BEARISH';
  /** "ALL", or a sector's name. */
  sector: string;
  minScore: number;
  alertsOnly: boolean;
}

/** The scan that produced the rows. Times are epoch milliseconds. */
export interface LastScan {
  criteria: ScanCriteria;
  /** The time of the reply; for a stale reply, the time of its data. */
  scannedAt: number | null;
  /** Time of the newest price. */
  dataTime: number | null;
  fromCache: boolean;
}

export interface Notice {
  id: number;
  message: string;
  tone: 'gain' | 'info' | 'loss';
}
