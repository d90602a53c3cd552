import type {
  BreadthTrend,
  CapitalFlowGroup,
  IntradayPulse,
  MacroQuote,
  MarketBreadth,
  SectorQuote,
} from '../../../shared/market-overview';
import type { MarketStory, MarketWatchItem } from '../../../shared/market-story';

export type MarketRegime = MarketStory['regime'];

/** A scanner row with neutral defaults for missing figures, so that it can be ranked. */
export interface MarketRow {
  symbol: string;
  name: string;
  sector: string;
  industry: string;
  price: number;
  changePercent: number;
  volumeRatio: number;
  dayHigh: number | null;
  fiftyTwoWeekHigh: number;
  /** In percent: 0 at the 52-week high, negative below it. */
  distanceFromHigh: number;
  opportunityScore: number;
  signal: string;
  rsi: number;
  momentum: number;
  ema21: number | null;
  /** Above 1 beyond the upper Bollinger band. */
  percentB: number;
  /** The time of the price. */
  timestamp: string | null;
}

export interface MarketHero extends Omit<MarketStory, 'regime'> {
  /** Null when no regime fits. */
  regime: MarketRegime | null;
  /** The number of lit segments of the confidence meter. */
  confidenceSegments: number;
}

export type OpportunityCategory = 'momentum' | 'volume' | 'breakout' | 'pullback' | 'ai';

export interface OpportunityPick {
  category: string;
  categoryKey: OpportunityCategory;
  symbol: string;
  name: string;
  price: number;
  changePercent: number;
  aiScore: number;
  positive: boolean;
  /** Two, unless the figures deny one. */
  reasons: string[];
}

/** Only the story's items have evidence, and can be outdated. */
export type AiWatchItem = Omit<MarketWatchItem, 'evidence'> & {
  evidence?: string | null;
  isOutdated?: boolean;
};

export interface IndexQuote {
  label: string;
  /** Formatted for display. */
  value: string;
  changePct: number;
}

/** From the market overview. Without it, the breadth is that of the scanner's rows. */
export interface MarketData {
  /** The time of the index quotes in epoch milliseconds. */
  pricedAt: number | null;
  indices: IndexQuote[];
  breadth: MarketBreadth;
  /** False while the breadth is that of the scanner's rows. */
  hasMarketBreadth: boolean;
  breadthTrend: BreadthTrend | null;
  macro: MacroQuote[];
  sectors: SectorQuote[];
  pulse: IntradayPulse | null;
  capitalFlow: CapitalFlowGroup[];
}

/** The rule-based market summary. Its texts are English, and translated when displayed. */
export interface MarketIntelligenceModel extends MarketData {
  hero: MarketHero;
  opportunities: OpportunityPick[];
  aiWatch: AiWatchItem[];
  liveCount: number;
  hasLiveData: boolean;
}
