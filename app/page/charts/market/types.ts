import type { CapitalFlowGroup, MarketBreadth } from '../../../shared/market-overview';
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
  fiftyTwoWeekHigh: number;
  /** In percent: 0 at the 52-week high, negative below it. */
  distanceFromHigh: number;
  opportunityScore: number;
  signal: string;
  rsi: number;
  momentum: number;
  percentB: number;
}

export interface MarketHero extends MarketStory {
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
  reasons: [string, string];
}

/** Only the story's items have evidence. */
export type AiWatchItem = Omit<MarketWatchItem, 'evidence'> & { evidence?: string | null };

export interface IndexQuote {
  label: string;
  /** Formatted for display. */
  value: string;
  changePct: number;
}

/** The rule-based market summary. Its texts are English, and translated when displayed. */
export interface MarketIntelligenceModel {
  hero: MarketHero;
  capitalFlow: CapitalFlowGroup[];
  opportunities: OpportunityPick[];
  aiWatch: AiWatchItem[];
  breadth: MarketBreadth;
  liveCount: number;
  hasLiveData: boolean;
}
