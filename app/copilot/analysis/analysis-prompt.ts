/*
 * Assembles the whole prompt for one stock analysis as a single string. The user's template, or
 * the built-in one, is filled with the language, the time and the context. Fixed sections follow
 * it: the context rules, the pre-fetched anchors if there are any, the data fetcher instructions
 * and the output contract. The caller fetches the anchors beforehand and sends the result to the
 * model.
 */
import { createLogger } from '../../platform/logger';
import { fillTemplate } from '../../shared/agent-texts';
import { LANGUAGE_NAMES, type Language } from '../../shared/languages';
import { readCopilotConfig } from '../config';
import { buildWatchlistCopilotDataFetcherContext } from '../prompt/data-fetcher-section';
import {
  MAX_CONTEXT_CHARS,
  safeWatchlistCopilotJson,
  stripWatchlistCopilotNewsContext,
} from '../prompt/model-context';
import { CONTEXT_RULES, readCustomTemplate } from '../prompt/template';
import { DRAFT_BEGIN, DRAFT_END } from '../turns';
import type { CopilotContext } from '../types';
import type { StockAnalysisAnchors } from './anchors';
import { STOCK_ANALYSIS_RESPONSE_SCHEMA } from './schema';

const logger = createLogger('StockAnalyze');

/**
 * Separate from the limit for the watchlist context. With at most 22 daily and 450 intraday bars,
 * it leaves about 190 characters per bar.
 */
const MAX_ANCHOR_CHARS = 90_000;

/**
 * Used unless the user provides `prompts/ai_stock_analyze.md`. The scales match the analysis
 * dialog.
 */
const STOCK_ANALYZE_FALLBACK_PROMPT = `You are the Nimbrel Analyze-a-Stock engine. Return only a JSON object that matches the supplied schema. Base it on the supplied context: chart bars, indicators, levels, account and positions. Score momentum from -100 (bearish) to 100 (bullish), and risk and confidence from 0 to 100. Answer in {{OUTPUT_LANGUAGE}}. Current time: {{GENERATED_AT}}.

Watchlist context:
{{CONTEXT_JSON}}`;

/**
 * Built once, when the module loads. The schema is the same object that the model runner receives,
 * so the two can't drift apart.
 */
const OUTPUT_CONTRACT = `FINAL OUTPUT CONTRACT:
- Return only a single JSON object matching this schema:
${JSON.stringify(STOCK_ANALYSIS_RESPONSE_SCHEMA, null, 2)}
- Set assistantMessage equal to headline.
- Do not include any prose outside the JSON object.

LIVE STREAMING:
- If you stream a visible draft before the final JSON, wrap only the trader-facing headline between ${DRAFT_BEGIN} and ${DRAFT_END}.
- Do not stream raw tool calls, schemas, or JSON to the trader.`;

/**
 * `symbol` and `warnings` are taken out of `data` because they appear in the prose. Every other
 * field of the anchors ends up in the JSON, including any field added later.
 */
function buildStockAnalyzeAnchorsSection({
  symbol,
  warnings,
  ...data
}: StockAnalysisAnchors): string {
  const { priorDay: day, dailyBars, intradayBars, intradayBarSize } = data;
  // An entry is null or false if there is no prior day or no warning. The filter at the end drops
  // it, so no blank line is left.
  const lines = [
    'PRE-FETCHED MARKET ANCHORS (authoritative — do NOT re-fetch these):',
    `- The server already pulled these prior-session and higher-timeframe references for ${symbol} from the same historical data service. They are the source of truth for the previous close, gaps, prior-session and premarket/after-hours ranges, and daily structure.`,
    day &&
      `- Previous daily close: ${day.close} (prior session ${day.date}: O ${day.open} / H ${day.high} / L ${day.low} / C ${day.close}). Use it for the gap and overnight change.`,
    `- dailyBars holds ${dailyBars.length} daily bars, for trend and multi-day levels. intradayBars holds ${intradayBars.length} bars of ${intradayBarSize} with extended hours, for session ranges. Keys: t timestamp, o/h/l/c prices, v volume.`,
    '- Call the historical data fetcher only for a value that is in neither the visible chart bars nor these anchors.',
    warnings.length > 0 && `- Coverage notes: ${warnings.join('; ')}`,
    `\nANCHOR DATA JSON:\n${safeWatchlistCopilotJson(data, MAX_ANCHOR_CHARS)}`,
  ];
  return lines.filter(Boolean).join('\n');
}

export function buildStockAnalyzePrompt(input: {
  context: CopilotContext;
  language: Language;
  generatedAt: string;
  anchors: StockAnalysisAnchors | null;
}): string {
  const { language, generatedAt, anchors } = input;
  // The stripped context feeds both the template and the data fetcher section, so neither sees
  // what was removed here.
  const context = stripWatchlistCopilotNewsContext(input.context);
  const template =
    readCustomTemplate(readCopilotConfig().analysisPromptFile, logger) ??
    STOCK_ANALYZE_FALLBACK_PROMPT;
  // Only the first section comes from the template. A custom template therefore can't remove the
  // rules, the anchors or the output contract.
  const sections = [
    fillTemplate(template, [
      ['{{OUTPUT_LANGUAGE}}', LANGUAGE_NAMES[language]],
      ['{{GENERATED_AT}}', generatedAt],
      ['{{CONTEXT_JSON}}', safeWatchlistCopilotJson(context, MAX_CONTEXT_CHARS)],
    ]),
    CONTEXT_RULES,
    anchors && buildStockAnalyzeAnchorsSection(anchors),
    buildWatchlistCopilotDataFetcherContext({ context, generatedAt }),
    OUTPUT_CONTRACT,
  ];
  // Drops the anchors section when `anchors` is null.
  return sections.filter(Boolean).join('\n\n');
}
