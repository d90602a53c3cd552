/** The AI-written pack of the Today's Market page. */
import type { AiProviderId } from './ai-providers';
import type { DailyBriefingPhaseInfo } from './daily-briefings';
import type { Language } from './languages';

export const MARKET_STORY_REGIMES = [
  'ai_infrastructure',
  'semiconductors',
  'risk_off',
  'volatility',
  'energy',
  'earnings',
  'broad_rally',
  'sector_rotation',
] as const;
export const MARKET_WATCH_SEVERITIES = ['positive', 'caution', 'info'] as const;
export const MARKET_CATALYST_DIRECTIONS = ['bullish', 'bearish', 'mixed'] as const;
export const MARKET_CATALYST_CONFIDENCES = ['high', 'medium', 'low'] as const;
export const MARKET_CALENDAR_TYPES = ['earnings', 'economic', 'other'] as const;

export interface MarketStory {
  regime: (typeof MARKET_STORY_REGIMES)[number];
  themeLabel: string;
  /** 2 or 3 lines; the first is the leading theme. */
  headline: string[];
  /** 1 to 3 sentences. */
  narrative: string[];
  /** A whole number from 1 to 99. */
  confidence: number;
  confidenceLabel: string;
}

export interface MarketWatchItem {
  symbol: string;
  insight: string;
  severity: (typeof MARKET_WATCH_SEVERITIES)[number];
  evidence: string | null;
}

export interface MarketRiskItem {
  title: string;
  detail: string;
}

export interface MarketCatalyst {
  title: string;
  summary: string;
  direction: (typeof MARKET_CATALYST_DIRECTIONS)[number];
  tickers: string[];
  confidence: (typeof MARKET_CATALYST_CONFIDENCES)[number];
}

export interface MarketCalendarItem {
  label: string;
  type: (typeof MARKET_CALENDAR_TYPES)[number];
  timing: string;
}

export interface MarketStoryPack {
  story: MarketStory;
  watch: MarketWatchItem[];
  risks: MarketRiskItem[];
  catalysts: MarketCatalyst[];
  calendar: MarketCalendarItem[];
}

/** Percent changes at the time of writing. */
export interface MarketStoryFigures {
  /** Of the first index. */
  indexChange: number | null;
  /** By symbol. */
  changes: Record<string, number>;
}

/** The reply of POST `/api/ai/market-story`. */
export interface MarketStoryReply extends MarketStoryPack {
  success: true;
  writtenFor: MarketStoryFigures;
  newsUpdatedAt: string | null;
  generatedAt: string;
  /** The hash of this request, like `contextHash`, even when an older pack is returned. */
  phaseInfo: DailyBriefingPhaseInfo;
  provider: AiProviderId;
  language: Language;
  contextHash: string;
  cached: boolean;
}

export function confidenceLabelFor(confidence: number): string {
  if (confidence >= 80) return 'High';
  if (confidence >= 65) return 'Elevated';
  return confidence >= 50 ? 'Moderate' : 'Low';
}
