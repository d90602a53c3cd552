import type { AiProviderId, AiProviderSelection } from './ai-providers';
import type { AnswerProgressEvent } from './copilot-messages';

/** The body of POST `/api/watchlist-copilot/analyze-stock`. */
export interface StockAnalysisRequest {
  symbol: string;
  /** The workspace as the user sees it. */
  context: Record<string, unknown>;
  language?: 'en' | 'he';
  provider?: AiProviderId;
  providerConfig?: AiProviderSelection;
}

export interface StockAnalysisScore {
  score: number;
  label: string;
  summary: string;
  evidence: string[];
}

export interface StockAnalysisLevel {
  kind:
    | 'support'
    | 'resistance'
    | 'pivot'
    | 'vwap'
    | 'prev_close'
    | 'premarket_high'
    | 'premarket_low'
    | 'session_high'
    | 'session_low'
    | 'target'
    | 'stop'
    | 'entry';
  price: number;
  label: string;
  strength: 'weak' | 'medium' | 'strong';
}

/** A price level or zone to draw on the chart. */
export interface StockAnalysisAnnotation {
  kind: 'support_zone' | 'resistance_zone' | 'level' | 'target' | 'stop';
  price: number | null;
  priceLow: number | null;
  priceHigh: number | null;
  label: string;
  color: string | null;
}

export interface StockAnalysis {
  symbol: string;
  headline: string;
  bias: 'long' | 'short' | 'neutral' | 'wait';
  /** 0 to 100. */
  confidence: number;
  confidenceLabel: 'low' | 'medium' | 'high';
  marketSession: string;
  momentum: StockAnalysisScore;
  risk: StockAnalysisScore;
  keyLevels: StockAnalysisLevel[];
  tradeIdea: {
    side: 'long' | 'short' | 'wait';
    entry: number | null;
    stop: number | null;
    target: number | null;
    /** Reward for each unit of risk. */
    rr: number | null;
    trigger: string;
    invalidation: string;
    timeFrame: 'scalp' | 'intraday' | 'swing';
  };
  marketContext: { summary: string; factors: string[] };
  annotations: StockAnalysisAnnotation[];
  followUpQuestions: string[];
}

export interface StockAnalysisResult {
  success: true;
  analysis: StockAnalysis;
  generatedAt: string;
  model: string;
  provider: AiProviderId;
}

export type StockAnalysisStreamEvent =
  | AnswerProgressEvent
  | ({ type: 'done' } & StockAnalysisResult)
  | {
      type: 'error';
      message: string;
      /** Such as `rate_limited`. */
      code?: string;
      /** ISO 8601: when the provider can be retried. */
      retryAt?: string;
      provider?: AiProviderId;
    };
