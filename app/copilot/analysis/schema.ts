/** The JSON schema of an analysis. */
import { listOf, number, objectOf, oneOf, text } from '../../shared/answer-schema';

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

const numberOrNull = { type: ['number', 'null'] };

const score = objectOf({ score: number, label: text, summary: text, evidence: listOf(text) });

export const STOCK_ANALYSIS_RESPONSE_SCHEMA = objectOf({
  assistantMessage: text,
  symbol: text,
  headline: text,
  bias: oneOf(BIASES),
  confidence: number,
  confidenceLabel: oneOf(CONFIDENCE_LABELS),
  marketSession: text,
  momentum: score,
  risk: score,
  keyLevels: listOf(
    objectOf({ kind: oneOf(LEVEL_KINDS), price: number, label: text, strength: oneOf(STRENGTHS) }),
  ),
  tradeIdea: objectOf({
    side: oneOf(SIDES),
    entry: numberOrNull,
    stop: numberOrNull,
    target: numberOrNull,
    rr: numberOrNull,
    trigger: text,
    invalidation: text,
    timeFrame: oneOf(TIME_FRAMES),
  }),
  marketContext: objectOf({ summary: text, factors: listOf(text) }),
  annotations: listOf(
    objectOf({
      kind: oneOf(ANNOTATION_KINDS),
      price: numberOrNull,
      priceLow: numberOrNull,
      priceHigh: numberOrNull,
      label: text,
      color: { type: ['string', 'null'] },
    }),
  ),
  followUpQuestions: listOf(text),
});
