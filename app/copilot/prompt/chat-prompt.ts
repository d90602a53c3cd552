/*
 * Assembles the complete prompt for one chat turn. The question decides whether the agent gets the
 * full screen context or a compact one, which is then stripped of news and has its bars compacted.
 * The result fills a custom or built-in template, and fixed sections on context, data access,
 * tools and the answer format follow it. The turn key ends up in the markers of the last section.
 */
import { createLogger } from '../../platform/logger';
import { buildProductBrainContext, isProductQuestion } from '../../product_brain';
import { fillTemplate } from '../../shared/agent-texts';
import { LANGUAGE_NAMES, type Language } from '../../shared/languages';
import { readCopilotConfig } from '../config';
import type { CopilotContext } from '../types';
import { buildAnswerContract, buildScreenshotSection } from './answer-sections';
import { WATCHLIST_COPILOT_FALLBACK_PROMPT } from './chat-template';
import { buildCompactWatchlistCopilotContext } from './compact-context';
import { buildWatchlistCopilotDataFetcherContext } from './data-fetcher-section';
import type { HistoryEntry } from './history';
import {
  compactWatchlistCopilotChartBars,
  MAX_CONTEXT_CHARS,
  safeWatchlistCopilotJson,
  stripWatchlistCopilotNewsContext,
} from './model-context';
import { buildStrategyCodeSection } from './strategy-code-section';
import { buildWatchlistCopilotStrategyLabContext } from './strategy-lab-section';
import { CONTEXT_RULES, readCustomTemplate } from './template';
import { createToolCallMarkers } from '../turns';
import { TOOL_CONTRACT } from './tool-sections';

const logger = createLogger('WatchlistCopilot');

/**
 * Limits the history separately from the context, so a long conversation can't use up the
 * context's share.
 */
const MAX_HISTORY_CHARS = 30_000;
const PRODUCT_PLACEHOLDER = '{{PRODUCT_BRAIN_CONTEXT}}';

interface PromptInput {
  message: string;
  context: CopilotContext;
  history: HistoryEntry[];
  language: Language;
  generatedAt: string;
  turnKey: string;
  importImagePath?: string | null;
}

/** Fills the template, and appends the sections that are required with any template. */
export function buildWatchlistCopilotPrompt(input: PromptInput): string {
  const { message, history, language, generatedAt, turnKey, importImagePath } = input;
  // Computed for any question, not just those about the product, as its text goes into each
  // prompt.
  const product = buildProductBrainContext({ message });
  const chosen = isProductQuestion(message)
    ? buildCompactWatchlistCopilotContext(input.context)
    : input.context;
  // From here on, the reduced context is used both for the template and for the data fetcher
  // section.
  const context = compactWatchlistCopilotChartBars(stripWatchlistCopilotNewsContext(chosen));
  // The config is read per prompt, and a blank or absent custom file falls back to the built-in
  // text.
  const template =
    readCustomTemplate(readCopilotConfig().chatPromptFile, logger) ??
    WATCHLIST_COPILOT_FALLBACK_PROMPT;

  // The sections after the template don't depend on it, so a custom template can't lose the tool
  // rules or the markers. Product text is appended here just when the template has no placeholder
  // for it; otherwise it would appear twice.
  const sections = [
    fillTemplate(template, [
      ['{{OUTPUT_LANGUAGE}}', LANGUAGE_NAMES[language]],
      ['{{GENERATED_AT}}', generatedAt],
      ['{{HISTORY_JSON}}', safeWatchlistCopilotJson(history, MAX_HISTORY_CHARS)],
      ['{{CONTEXT_JSON}}', safeWatchlistCopilotJson(context, MAX_CONTEXT_CHARS)],
      ['{{USER_MESSAGE}}', message],
      [PRODUCT_PLACEHOLDER, product.context],
    ]),
    !template.includes(PRODUCT_PLACEHOLDER) && product.context,
    CONTEXT_RULES,
    buildWatchlistCopilotDataFetcherContext({ context, generatedAt }),
    buildWatchlistCopilotStrategyLabContext(),
    TOOL_CONTRACT,
    buildStrategyCodeSection(),
    importImagePath && buildScreenshotSection(importImagePath),
    buildAnswerContract(createToolCallMarkers(turnKey)),
  ];
  // Drops the `false`, null or empty entries of the optional sections, so they leave no blank
  // gaps.
  return sections.filter(Boolean).join('\n\n');
}
