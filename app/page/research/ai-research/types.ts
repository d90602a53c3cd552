import type { AiProviderId } from '../../../shared/ai-providers';
import type { IbFundamentalsRecord } from '../../../shared/ib-fundamentals';
import type { MarketBar } from '../../../shared/market-bars';
import type { Language } from '../../foundation/i18n';

export type ResearchTabId =
  'overview' | 'ai' | 'news' | 'fundamentals' | 'earnings' | 'filings' | 'targets';

export type NewsProviderId = Exclude<AiProviderId, 'gemini'>;

export interface ResearchPreferences {
  /** The briefing's language. The page itself is always in English. */
  language: Language;
  /** The agent that writes the briefing. */
  provider: AiProviderId;
  newsProvider: NewsProviderId;
}

export interface TimeframeSeries {
  label: string;
  /** Oldest first. */
  bars: MarketBar[] | null;
  /** Trading days for which no provider has data. */
  missingDates?: string[] | undefined;
  loading: boolean;
  error: string | null;
}

export interface ResearchQuote {
  lastPrice: number | null;
  previousClose: number | null;
  change: number | null;
  changePercent: number | null;
  volume: number | null;
  /** The date of the last bar. */
  lastUpdate: string;
}

/** Valuation and analyst figures from IB or Yahoo. They supplement the SEC's figures. */
export type FundamentalsAugmentation = Omit<IbFundamentalsRecord, 'success' | 'error'>;

export type AnalystAction = NonNullable<FundamentalsAugmentation['recentRatings']>[number];
