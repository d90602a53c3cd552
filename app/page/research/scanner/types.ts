import type { ScannerRow, ScannerSortKey } from '../../../shared/scanner';

export interface ScanResult extends ScannerRow {
  /** Set once the row's detail has been merged into it. */
  extendedDataLoaded?: boolean;
}

/** What the server scans. */
export interface ScanCriteria {
  /** In dollars; 0 for any. */
  minMarketCap: number;
  minPrice: number;
  maxPrice: number;
  sortBy: ScannerSortKey;
  /** Comma-separated; empty for the whole market. */
  symbols: string;
  /** No control sets it; a stored one is passed on. */
  minVolumeRatio?: number;
}

/** Narrows the rows on the page, without a scan. */
export interface RefineFilters {
  signal: 'ALL' | 'BULLISH' | 'BEARISH';
  /** "ALL", or a sector's name. */
  sector: string;
  minScore: number;
  alertsOnly: boolean;
}

/** The scan that the rows came from. Times are milliseconds since 1970. */
export interface LastScan {
  criteria: ScanCriteria;
  /** When the reply came; for a stale reply, the time of its data. */
  scannedAt: number | null;
  /** Of the newest price. */
  dataTime: number | null;
  fromCache: boolean;
}

export interface Notice {
  id: number;
  message: string;
  tone: 'gain' | 'info' | 'loss';
}

export interface ScannerState {
  rows: ScanResult[];
  isScanning: boolean;
  error: string | null;
  lastScan: LastScan | null;
  criteria: ScanCriteria;
  filters: RefineFilters;
  isAutoScanOn: boolean;
  selectedSymbol: string | null;
  alerts: ScanResult[];
  dismissedSymbols: string[];
  isSoundOn: boolean;
  notices: Notice[];
}
