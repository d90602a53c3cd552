/** The JSON schema of an analysis. */
import { listOf, number, objectOf, oneOf, text } from '../../shared/answer-schema';
import {
  ANNOTATION_KINDS,
  BIASES,
  CONFIDENCE_LABELS,
  LEVEL_KINDS,
  SIDES,
  STRENGTHS,
  TIME_FRAMES,
} from '../../shared/stock-analysis';

/**
 * Lets the agent state that there is no value, for example no entry price, instead of inventing
 * one.
 */
const numberOrNull = { type: ['number', 'null'] };

/**
 * Holds no range. The built-in prompt gives the scales in words.
 */
const score = objectOf({ score: number, label: text, summary: text, evidence: listOf(text) });

/**
 * Shown in the prompt and also passed to the model runner. `normalizeStockAnalysisResponse` reads
 * the same field names and choice lists, so a renamed field must change there too, or it silently
 * falls back to its default.
 */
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
