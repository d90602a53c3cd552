/*
 * Describes the request for an AI analysis of one stock, the analysis itself and the events that
 * stream it back. The fixed choices are arrays that exist at run time, and the field types are
 * derived from them, so a list and its type can't drift apart. A stream carries progress events, a
 * `done` event with the whole result, or an `error` event.
 */
import type { AiProviderId, AiProviderSelection } from './ai-providers';
import type { TextValues } from './coded-texts';
import type { AnswerProgressEvent } from './copilot-messages';
import type { Language } from './languages';

/**
 * `as const` keeps the literal values; without it, the types derived from these lists would widen
 * to `string`.
 */
export const BIASES = ['long', 'short', 'neutral', 'wait'] as const;
export const CONFIDENCE_LABELS = ['low', 'medium', 'high'] as const;
export const LEVEL_KINDS = [
  'support',
  'resistance',
  'pivot',
  'vwap',
  'prev_close',
  'premarket_high',
  'premarket_low',
  'session_high',
  'session_low',
  'target',
  'stop',
  'entry',
] as const;
export const STRENGTHS = ['weak', 'medium', 'strong'] as const;
export const SIDES = ['long', 'short', 'wait'] as const;
export const TIME_FRAMES = ['scalp', 'intraday', 'swing'] as const;
export const ANNOTATION_KINDS = [
  'support_zone',
  'resistance_zone',
  'level',
  'target',
  'stop',
] as const;

/** The body of POST `/api/watchlist-copilot/analyze-stock`. */
export interface StockAnalysisRequest {
  symbol: string;
  /** The workspace as the user sees it. */
  context: Record<string, unknown>;
  language?: Language;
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
  kind: (typeof LEVEL_KINDS)[number];
  price: number;
  label: string;
  strength: (typeof STRENGTHS)[number];
}

/** A price level or zone to draw on the chart. */
export interface StockAnalysisAnnotation {
  /**
   * The kind doesn't determine which prices are set: the types allow null for the single price and
   * for both ends of a zone, so check before drawing.
   */
  kind: (typeof ANNOTATION_KINDS)[number];
  price: number | null;
  priceLow: number | null;
  priceHigh: number | null;
  label: string;
  color: string | null;
}

export interface StockAnalysis {
  symbol: string;
  headline: string;
  bias: (typeof BIASES)[number];
  /** 0 to 100. */
  confidence: number;
  confidenceLabel: (typeof CONFIDENCE_LABELS)[number];
  marketSession: string;
  momentum: StockAnalysisScore;
  risk: StockAnalysisScore;
  keyLevels: StockAnalysisLevel[];
  /**
   * For a long entry at 100 with a stop at 98 and a target at 104, `rr` is 4 / 2 = 2. The side has
   * no 'neutral', unlike `bias`.
   */
  tradeIdea: {
    side: (typeof SIDES)[number];
    entry: number | null;
    stop: number | null;
    target: number | null;
    /** Reward for each unit of risk. */
    rr: number | null;
    trigger: string;
    invalidation: string;
    timeFrame: (typeof TIME_FRAMES)[number];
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

/**
 * Check `type` first: it tells the variants apart. In `done`, the result's fields stand beside
 * `type`, not in a nested object.
 */
export type StockAnalysisStreamEvent =
  | AnswerProgressEvent
  | ({ type: 'done' } & StockAnalysisResult)
  | {
      type: 'error';
      message: string;
      /** Such as `rate_limited`. */
      code?: string | undefined;
      /** With the code, the page writes the message in the user's language. */
      values?: TextValues | undefined;
      /** ISO 8601: when the provider can be retried. */
      retryAt?: string;
      provider?: AiProviderId;
    };
