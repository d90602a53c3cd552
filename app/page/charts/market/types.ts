import type { CapitalFlowGroup, MarketBreadth } from '../../../shared/market-overview';
import type { MarketStory, MarketWatchItem } from '../../../shared/market-story';

export type MarketRegime = MarketStory['regime'];

/** A scanner row with a neutral default for every missing figure, so that the rules can rank it. */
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
  /** How many segments of the confidence meter are lit. */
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

/** The rule-based reading of the market. Its texts are English, and translated on display. */
export interface MarketIntelligenceModel {
  hero: MarketHero;
  capitalFlow: CapitalFlowGroup[];
  opportunities: OpportunityPick[];
  aiWatch: AiWatchItem[];
  breadth: MarketBreadth;
  liveCount: number;
  hasLiveData: boolean;
}
