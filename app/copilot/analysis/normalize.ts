/** Validates an agent's analysis field by field. Invalid values get a default or are dropped. */
import { readTextList } from '../../shared/agent-texts';
import { clamp } from '../../shared/clamp';
import {
  ANNOTATION_KINDS,
  BIASES,
  CONFIDENCE_LABELS,
  LEVEL_KINDS,
  SIDES,
  STRENGTHS,
  TIME_FRAMES,
  type StockAnalysis,
  type StockAnalysisAnnotation,
  type StockAnalysisLevel,
  type StockAnalysisScore,
} from '../../shared/stock-analysis';
import {
  isRecord,
  readList,
  readRecord,
  readText,
  toAmountOrNull,
} from '../../shared/value-readers';

/**
 * The limits on levels and annotations count valid entries only, since invalid ones are dropped
 * first.
 */
const MAX_KEY_LEVELS = 8;
const MAX_ANNOTATIONS = 6;
const MAX_EVIDENCE = 6;
const MAX_FOLLOW_UPS = 4;
const MAX_SCORE_LABEL_CHARS = 60;
const MAX_LEVEL_LABEL_CHARS = 80;

type Fields = Record<string, unknown>;

const textOf = (value: unknown) => readText(value).trim();
const recordsOf = (value: unknown): Fields[] => readList(value).filter(isRecord);

/**
 * Lowercases the value but not the choices, so the choices must be lowercase. It doesn't trim:
 * callers that accept ' Stop ' pass the value through `textOf` first. Without a match it returns
 * undefined, and the caller supplies the default.
 */
function choose<Choice extends string>(choices: readonly Choice[], value: unknown) {
  return choices.find((choice) => choice === readText(value).toLowerCase());
}

/**
 * The default differs per score: 0 is the middle of the momentum scale and 50 that of the risk
 * scale. `??` keeps a real score of 0.
 */
function normalizeScore(value: unknown, defaultScore: number): StockAnalysisScore {
  const { score, label, summary, evidence } = readRecord(value);
  return {
    score: toAmountOrNull(score) ?? defaultScore,
    label: textOf(label).slice(0, MAX_SCORE_LABEL_CHARS),
    summary: textOf(summary),
    evidence: readTextList(evidence, MAX_EVIDENCE),
  };
}

function normalizeStockAnalysisLevel(level: Fields): StockAnalysisLevel | null {
  const price = toAmountOrNull(level['price']);
  // A level can't be placed without a price, so the caller drops it.
  if (price === null) return null;
  return {
    kind: choose(LEVEL_KINDS, textOf(level['kind'])) ?? 'support',
    price,
    label: textOf(level['label']).slice(0, MAX_LEVEL_LABEL_CHARS),
    strength: choose(STRENGTHS, level['strength']) ?? 'medium',
  };
}

function normalizeStockAnalysisAnnotation(annotation: Fields): StockAnalysisAnnotation | null {
  const prices = {
    price: toAmountOrNull(annotation['price']),
    priceLow: toAmountOrNull(annotation['priceLow']),
    priceHigh: toAmountOrNull(annotation['priceHigh']),
  };
  // One price of the three is enough. An annotation with only `priceLow: 2` is kept, and its other
  // two prices stay null.
  if (Object.values(prices).every((price) => price === null)) return null;
  const { kind, label, color } = annotation;
  return {
    kind: choose(ANNOTATION_KINDS, textOf(kind)) ?? 'level',
    ...prices,
    label: textOf(label).slice(0, MAX_LEVEL_LABEL_CHARS),
    color: typeof color === 'string' ? color : null,
  };
}

/**
 * A missing idea arrives as an empty record and becomes 'wait' with null prices. Prices never get
 * a default number, since that would look like a real order level.
 */
function normalizeTradeIdea(idea: Fields): StockAnalysis['tradeIdea'] {
  return {
    side: choose(SIDES, idea['side']) ?? 'wait',
    entry: toAmountOrNull(idea['entry']),
    stop: toAmountOrNull(idea['stop']),
    target: toAmountOrNull(idea['target']),
    rr: toAmountOrNull(idea['rr']),
    trigger: textOf(idea['trigger']),
    invalidation: textOf(idea['invalidation']),
    timeFrame: choose(TIME_FRAMES, idea['timeFrame']) ?? 'intraday',
  };
}

/**
 * Both limits are inclusive: 70 is high and 40 is medium.
 */
function labelConfidence(confidence: number): StockAnalysis['confidenceLabel'] {
  if (confidence >= 70) return 'high';
  return confidence >= 40 ? 'medium' : 'low';
}

/** The analysis is of `symbol`, whatever the agent calls it: an order can follow from it. */
export function normalizeStockAnalysisResponse(
  answer: unknown,
  symbol: string,
): StockAnalysis | null {
  // The only case that returns null. Any other answer gives a complete analysis, though its
  // headline can be empty, which `streamStockAnalysis` treats as a failure.
  if (!isRecord(answer)) return null;
  // Clamped after the default is applied: 150 becomes 100, a missing value becomes 50, and 0 stays
  // 0.
  const confidence = clamp(toAmountOrNull(answer['confidence']) ?? 50, 0, 100);
  const { summary, factors } = readRecord(answer['marketContext']);
  // `symbol` comes from the argument and never from the answer. The label is computed from the
  // confidence only if the agent's own isn't a listed one. In both lists, `?? []` turns a rejected
  // entry into nothing before the limit is applied.
  return {
    symbol,
    headline: textOf(answer['headline']) || textOf(answer['assistantMessage']),
    bias: choose(BIASES, answer['bias']) ?? 'neutral',
    confidence: Math.round(confidence),
    confidenceLabel:
      choose(CONFIDENCE_LABELS, answer['confidenceLabel']) ?? labelConfidence(confidence),
    marketSession: textOf(answer['marketSession']),
    momentum: normalizeScore(answer['momentum'], 0),
    risk: normalizeScore(answer['risk'], 50),
    keyLevels: recordsOf(answer['keyLevels'])
      .flatMap((level) => normalizeStockAnalysisLevel(level) ?? [])
      .slice(0, MAX_KEY_LEVELS),
    tradeIdea: normalizeTradeIdea(readRecord(answer['tradeIdea'])),
    marketContext: { summary: textOf(summary), factors: readTextList(factors, MAX_EVIDENCE) },
    annotations: recordsOf(answer['annotations'])
      .flatMap((annotation) => normalizeStockAnalysisAnnotation(annotation) ?? [])
      .slice(0, MAX_ANNOTATIONS),
    followUpQuestions: readTextList(answer['followUpQuestions'], MAX_FOLLOW_UPS),
  };
}
