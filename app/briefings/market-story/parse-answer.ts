/**
 * Parses a model's reply into a pack. The story itself must be valid; invalid list entries are
 * dropped.
 */
import { clamp } from '../../shared/clamp';
import { findJsonRecord } from '../../shared/json';
import {
  confidenceLabelFor,
  MARKET_CALENDAR_TYPES,
  MARKET_CATALYST_CONFIDENCES,
  MARKET_CATALYST_DIRECTIONS,
  MARKET_STORY_REGIMES,
  MARKET_WATCH_SEVERITIES,
  type MarketStoryPack,
} from '../../shared/market-story';
import { isRecord, readList, toFiniteNumberOrNull } from '../../shared/value-readers';

type Fields = Record<string, unknown>;

const MAX_STORY_LINES = 3;
const MAX_RISKS = 3;
const MAX_LIST_ITEMS = 5;

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const textsOf = (value: unknown) => readList(value).map(trimmed).filter(Boolean);
const recordsOf = (value: unknown) => readList(value).filter(isRecord);

function choose<Choice>(value: unknown, choices: readonly Choice[], fallback: Choice): Choice {
  return choices.find((choice) => choice === value) ?? fallback;
}

/** Null without two headline lines, a narrative and a confidence. */
export function parseMarketStoryJson(text: string): MarketStoryPack | null {
  const answer = unwrapMarketStoryEnvelope(findJsonRecord(text) ?? {});
  const headline = cleanStoryLines(answer['headline']).slice(0, MAX_STORY_LINES);
  const narrative = splitParagraph(cleanStoryLines(answer['narrative'])).slice(0, MAX_STORY_LINES);
  const confidence = clampStoryConfidence(answer['confidence']);
  if (headline.length < 2 || !narrative.length || confidence === null) return null;
  return {
    story: {
      regime: choose(answer['regime'], MARKET_STORY_REGIMES, 'ai_infrastructure'),
      themeLabel: trimmed(answer['themeLabel']) || headline[0]!,
      headline,
      narrative,
      confidence,
      confidenceLabel: trimmed(answer['confidenceLabel']) || confidenceLabelFor(confidence),
    },
    watch: recordsOf(answer['watch'])
      .map(({ symbol, insight, severity, evidence }) => ({
        symbol: trimmed(symbol).toUpperCase(),
        insight: trimmed(insight),
        severity: choose(severity, MARKET_WATCH_SEVERITIES, 'info'),
        evidence: trimmed(evidence) || null,
      }))
      .filter(({ symbol, insight }) => symbol && insight)
      .slice(0, MAX_LIST_ITEMS),
    risks: recordsOf(answer['risks'])
      .map(({ title, detail }) => ({ title: trimmed(title), detail: trimmed(detail) }))
      .filter(({ title }) => title)
      .slice(0, MAX_RISKS),
    catalysts: recordsOf(answer['catalysts'])
      .map((catalyst) => ({
        title: trimmed(catalyst['title']),
        summary: trimmed(catalyst['summary']),
        direction: choose(catalyst['direction'], MARKET_CATALYST_DIRECTIONS, 'mixed'),
        tickers: textsOf(catalyst['tickers'])
          .map((ticker) => ticker.toUpperCase())
          .slice(0, MAX_LIST_ITEMS),
        confidence: choose(catalyst['confidence'], MARKET_CATALYST_CONFIDENCES, 'low'),
      }))
      .filter(({ title, summary }) => title && summary)
      .slice(0, MAX_LIST_ITEMS),
    calendar: recordsOf(answer['calendar'])
      .map(({ label, type, timing }) => ({
        label: trimmed(label),
        type: choose(type, MARKET_CALENDAR_TYPES, 'other'),
        timing: trimmed(timing),
      }))
      .filter(({ label }) => label)
      .slice(0, MAX_LIST_ITEMS),
  };
}

/** Claude Code prints its answer inside a JSON envelope. */
function unwrapMarketStoryEnvelope(value: Fields): Fields {
  const { headline, narrative, structured_output: structured, result } = value;
  if (headline || narrative) return value;
  if (isRecord(structured)) return structured;
  return isRecord(result) ? result : (findJsonRecord(trimmed(result)) ?? value);
}

function cleanStoryLines(value: unknown): string[] {
  return textsOf(typeof value === 'string' ? value.split('\n') : value);
}

/** A single line becomes its sentences. */
function splitParagraph(lines: string[]): string[] {
  return lines.length === 1 ? lines.flatMap((line) => line.split(/(?<=[.!?])\s+/)) : lines;
}

function clampStoryConfidence(value: unknown): number | null {
  const number = value === null || value === '' ? 0 : toFiniteNumberOrNull(value);
  return number === null ? null : clamp(Math.round(number), 1, 99);
}
