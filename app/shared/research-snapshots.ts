import type { MarketBar } from './market-bars';

/** Dates are YYYY-MM-DD, empty or null when unknown; amounts are US dollars. */

export interface ResearchCompany {
  symbol: string;
  cik: string | null;
  name: string;
  sic: string | null;
  sicDescription: string | null;
  tickers: string[];
  exchanges: string[];
  entityType: string | null;
  fiscalYearEnd: string | null;
}

/** `date` is as the provider writes it. */
export type ResearchDailyBar = Pick<
  MarketBar,
  'date' | 'open' | 'high' | 'low' | 'close' | 'volume'
>;

/** Empty when nothing is known. Changes and distances are percentages. */
export interface ResearchMarketSnapshot {
  lastPrice?: number | null;
  previousClose?: number | null;
  change?: number | null;
  changePercent?: number | null;
  volume?: number | null;
  avgVolume?: number | null;
  high52Week?: number | null;
  low52Week?: number | null;
  distanceFromHighPct?: number | null;
  distanceFromLowPct?: number | null;
  firstBarDate?: string;
  lastBarDate?: string;
  // Only where the scanner knows the symbol.
  dayHigh?: number | null;
  dayLow?: number | null;
  marketCap?: number | null;
  marketCapFormatted?: string;
  sector?: string;
  industry?: string;
  timestamp?: string | null;
  source?: 'scanner';
}

/** A figure of a company report. */
export interface ResearchFactRow {
  /** The XBRL concept. */
  concept: string;
  unit: string;
  value: number;
  end: string;
  filed: string;
  form: string;
  /** Fiscal year and period of the filing, which may repeat older figures. */
  fy: number | null;
  fp: string;
  frame: string;
}

export interface ResearchFactPick {
  latest: ResearchFactRow | null;
  /** The same period one year before `latest`. */
  previous: ResearchFactRow | null;
}

export interface ResearchQuarter {
  periodEnd: string | null;
  filed: string | null;
  revenue: ResearchFactPick;
  grossProfit: ResearchFactPick;
  operatingIncome: ResearchFactPick;
  netIncome: ResearchFactPick;
  epsDiluted: ResearchFactPick;
  revenueChangePct: number | null;
  netIncomeChangePct: number | null;
  grossMarginPct: number | null;
  operatingMarginPct: number | null;
  netMarginPct: number | null;
}

export interface ResearchFundamentals {
  currency: string;
  latestQuarter: ResearchQuarter;
  annual: { revenue: ResearchFactPick; revenueChangePct: number | null };
  balanceSheet: {
    periodEnd: string | null;
    filed: string | null;
    liabilities: ResearchFactPick;
    debtCurrent: ResearchFactPick;
    debtLongTerm: ResearchFactPick;
    cash: ResearchFactPick;
    equity: ResearchFactPick;
    assets: ResearchFactPick;
    sharesOutstanding: ResearchFactPick;
    totalDebt: number | null;
    netCash: number | null;
  };
}

export interface ResearchFiling {
  form: string;
  accessionNumber: string;
  filingDate: string;
  reportDate: string;
  primaryDocument: string;
  description: string;
  url: string | null;
}

export interface ResearchNewsItem {
  title: string;
  summary: string;
  source: string;
  url: string;
  publishedAt: string | null;
  sourceType: string;
}

export interface ResearchCacheInfo {
  fromCache: boolean;
  isStale: boolean;
  updatedAt: string | null;
}

export interface ResearchMarket {
  symbol: string;
  source: string;
  snapshot: ResearchMarketSnapshot;
  dailyBars: ResearchDailyBar[];
}

export interface ResearchSource {
  title: string;
  url: string;
  sourceType: 'sec_submissions' | 'sec_companyfacts' | 'sec_filing' | 'news';
}

/** The reply of GET `/api/research/:symbol/snapshot`. Missing data is reported in `warnings`. */
export interface ResearchSnapshot {
  success: true;
  symbol: string;
  generatedAt: string;
  company: ResearchCompany;
  market: ResearchMarket;
  fundamentals: ResearchFundamentals | null;
  earnings: { latestResultsFiling: ResearchFiling | null; latestQuarter: ResearchQuarter | null };
  filings: ResearchFiling[];
  news: { updatedAt: string | null; items: ResearchNewsItem[] };
  sources: ResearchSource[];
  cache: {
    sec: ResearchCacheInfo | null;
    market: ResearchCacheInfo | null;
    news: ResearchCacheInfo;
  };
  warnings: string[];
}
