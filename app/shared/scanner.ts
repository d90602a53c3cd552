/** The opportunity scanner. A figure that the source doesn't report is null. */

import { toMilliseconds } from './value-readers';

export const SCANNER_SORT_KEYS = ['opportunityScore', 'volumeRatio', 'changePercent'] as const;
export type ScannerSortKey = (typeof SCANNER_SORT_KEYS)[number];
export type ScannerSignal = 'STRONG_BUY' | 'BUY' | 'NEUTRAL' | 'SELL' | 'STRONG_SELL';
export type ScannerAlertLevel = 'CRITICAL' | 'HIGH' | 'MEDIUM' | 'LOW';

/** From daily bars; null where the history is too short. */
export interface ScannerIndicators {
  rsi: number | null;
  /** Change over ten sessions, in percent. */
  momentum: number | null;
  ema9: number | null;
  ema21: number | null;
  macd: { histogram: number | null };
  /** `percentB` is 0 at the lower band and 1 at the upper, and can lie beyond both. */
  bollinger: { percentB: number | null; upper: number | null; lower: number | null };
  atr: number | null;
  atrPercent: number | null;
  /** Of the latest session. Summary rows lack both. */
  vwap?: number | null;
  vwapDistance?: number | null;
}

export interface ScannerNewsItem {
  title: string;
  link: string;
  publisher: string | null;
  publishedAt: string | null;
  description: string | null;
  type: string | null;
}

/** One symbol in the latest regular session. Distances are percentages. */
export interface ScannerRow {
  symbol: string;
  name: string;
  /** "N/A" when unknown. */
  sector: string;
  industry: string | null;
  /** "EQUITY", "ETF" and the like. */
  quoteType: string | null;
  price: number;
  previousClose: number | null;
  change: number | null;
  changePercent: number | null;
  volume: number | null;
  avgVolume: number | null;
  volumeRatio: number | null;
  marketCap: number | null;
  marketCapFormatted: string | null;
  fiftyTwoWeekHigh: number | null;
  fiftyTwoWeekLow: number | null;
  distanceFromHigh: number | null;
  distanceFromLow: number | null;
  dayHigh: number | null;
  dayLow: number | null;
  /** 0 to 100; a higher score favours buying. */
  opportunityScore: number;
  signal: ScannerSignal;
  alertLevel: ScannerAlertLevel;
  indicators: ScannerIndicators;
  /** Summary rows lack it. */
  news?: ScannerNewsItem[];
  /** The time of the price. Before the open it is the close of the last session. */
  timestamp: string | null;
}

/** The time of the newest price, in epoch milliseconds. */
export function newestPriceTime(rows: Pick<ScannerRow, 'timestamp'>[]): number | null {
  const times = rows.flatMap(({ timestamp }) => toMilliseconds(timestamp) ?? []);
  return times.length > 0 ? Math.max(...times) : null;
}

export function isScannerAlert({ alertLevel }: Pick<ScannerRow, 'alertLevel'>): boolean {
  return alertLevel === 'CRITICAL' || alertLevel === 'HIGH';
}

export function isBullishSignal({ signal }: { signal: string }): boolean {
  return signal === 'STRONG_BUY' || signal === 'BUY';
}

export function isBearishSignal({ signal }: { signal: string }): boolean {
  return signal === 'STRONG_SELL' || signal === 'SELL';
}

/** Whether a warning or error message reports rate limiting by the data source. */
export function mentionsRateLimit(text: string): boolean {
  return /too many requests|rate[ -]?limit/i.test(text);
}

export interface ScannerFilters {
  minCap: number | null;
  minPrice: number | null;
  maxPrice: number | null;
  minVolumeRatio: number;
  /** Always descending. */
  sortBy: ScannerSortKey;
  limit: number;
  candidateLimit: number;
  deepLimit: number;
  /** Comma-joined; empty for the whole market. */
  symbols: string;
  forceRefresh: boolean;
  includeExtended: boolean;
}

export interface ScannerCacheInfo {
  fromCache: boolean;
  /** Set when an older scan is served because the fresh one failed or was rate-limited. */
  stale?: true;
  ttlMs: number;
  updatedAt: string | null;
}

/** Fields shared by the scan, detail and overview replies. */
export interface ScannerReplyMeta {
  provider: string;
  source: string;
  cache: ScannerCacheInfo | null;
  warnings: string[];
  /** When the data was fetched. */
  timestamp?: string;
  serverTimestamp: string;
}

export interface ScannerConfigEcho {
  minCap: number | null;
  minPrice: number | null;
  maxPrice: number | null;
  sortBy: string;
  limit: number;
  maxLimit: number;
  scannerRows: number | null;
  candidateLimit: number;
  deepLimit: number;
  includeExtended: false;
}

/** The reply of GET `/api/scanner/scan`. */
export interface ScannerScanReply extends ScannerReplyMeta {
  success: true;
  mode: 'scan';
  count: number;
  data: ScannerRow[];
  filters: ScannerFilters;
  summaryOnly: boolean;
  /** "premarket", "regular", "afterhours" or "closed". */
  marketSession: string | null;
  configDefaults: ScannerConfigEcho;
}

/** The reply of GET `/api/scanner/detail/:symbol`. */
export interface ScannerDetailReply extends ScannerReplyMeta {
  success: true;
  mode: 'detail';
  found: boolean;
  symbol: string;
  data: ScannerRow | null;
}
