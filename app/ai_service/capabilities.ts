/*
 * Describes, as plain data, what each AI feature needs from the agent tools: which providers it
 * lists and what form of answer it expects. Features are looked up by their dotted name. The key
 * type is any string, so the compiler doesn't catch a misspelled name, and looking one up gives
 * undefined at run time.
 */
import type { AiProviderId } from '../shared/ai-providers';

export interface AiCapability {
  description: string;
  /**
   * May be a subset of the providers: `company.description` lists only codex, and `news.catalyst`
   * leaves out gemini.
   */
  providers: readonly AiProviderId[];
  /**
   * A declared form, not a check: nothing in this table parses or validates an answer.
   * `markdown_or_json` is for `watchlist.copilot`, which covers both conversation and draft
   * actions.
   */
  output: 'text' | 'markdown' | 'json' | 'markdown_or_json';
}

/** The app's uses of the agent tools. */
export const AI_CAPABILITIES: Readonly<Record<string, AiCapability>> = {
  'trade_assistant.response': {
    description: 'WatchList trade assistant and symbol overview markdown responses.',
    providers: ['codex', 'gemini'],
    output: 'markdown',
  },
  'research.briefing': {
    description: 'Long-form AI research briefing markdown.',
    providers: ['codex', 'gemini', 'claude'],
    output: 'markdown',
  },
  'company.description': {
    description: 'Short cached company description text.',
    providers: ['codex'],
    output: 'text',
  },
  'direction.first_touch': {
    description: 'Short-horizon first-touch direction prediction.',
    providers: ['codex', 'claude'],
    output: 'json',
  },
  'watchlist.copilot': {
    description: 'Watchlist copilot conversation and draft actions.',
    providers: ['codex', 'claude', 'gemini'],
    output: 'markdown_or_json',
  },
  'watchlist.stock_analyze': {
    description: 'Structured single-stock analysis for the watchlist.',
    providers: ['codex', 'claude', 'gemini'],
    output: 'json',
  },
  'strategy.chat': {
    description: 'Strategy-building conversation.',
    providers: ['codex', 'claude', 'gemini'],
    output: 'json',
  },
  'strategy.author': {
    description: 'Generated client strategy artifacts.',
    providers: ['codex', 'claude', 'gemini'],
    output: 'json',
  },
  'news.catalyst': {
    description: 'Recent catalyst and risk-flag research.',
    providers: ['codex', 'claude'],
    output: 'json',
  },
  'market.story': {
    description:
      "Today's Market intelligence pack (hero story, catalysts, watch, risks, calendar) — one web-research run.",
    providers: ['claude', 'codex', 'gemini'],
    output: 'json',
  },
};
