/**
 * Settings of the symbol analyses. They are read at each use, since the user may change them
 * anytime.
 */
import { isPositive, readEnvNumber } from '../platform/environment';
import { resolveConfiguredDataPath } from '../python-runtime';
import type { AiProviderId } from '../shared/ai-providers';
import type { DirectionContextMode, DirectionProvider } from '../shared/direction-predictions';

/** Returns the first non-empty variable, or an empty string. */
function readFirst(...names: string[]): string {
  return names.map((name) => process.env[name]?.trim()).find(Boolean) ?? '';
}

/** Returns the fallback unless the setting is a positive number. */
function readPositive(fallback: number, ...names: string[]): number {
  return readEnvNumber(readFirst(...names), fallback, isPositive);
}

const efforts = ['low', 'medium', 'high'];
const claudeEfforts = [...efforts, 'xhigh', 'max'];

/** Returns the fallback for an unknown effort, and an empty string if no variable is set. */
function readEffort(known: readonly string[], fallback: string, ...names: string[]): string {
  const effort = readFirst(...names).toLowerCase();
  return !effort || known.includes(effort) ? effort : fallback;
}

const DEFAULT_CLAUDE_MODEL = 'claude-sonnet-4-6';
const getCodexModel = () => readFirst('AI_OVERVIEW_CODEX_MODEL');

export interface OverviewSettings {
  /** Empty for the tool's default. The same applies to the effort. */
  model: string;
  reasoningEffort: string;
  timeoutMs: number;
}

/** Settings for answers that the app shows as text. */
export function readOverviewSettings(provider: AiProviderId): OverviewSettings {
  if (provider === 'claude') {
    return {
      model: readFirst('AI_RESEARCH_BRIEFING_CLAUDE_MODEL') || DEFAULT_CLAUDE_MODEL,
      reasoningEffort: '',
      timeoutMs: readPositive(240_000, 'AI_RESEARCH_BRIEFING_TIMEOUT_MS'),
    };
  }
  const timeoutMs = readPositive(90_000, 'AI_OVERVIEW_TIMEOUT_MS');
  if (provider === 'gemini') {
    const model = readFirst('AI_OVERVIEW_GEMINI_MODEL') || 'gemini-3.1-pro';
    return { model, reasoningEffort: '', timeoutMs };
  }
  const reasoningEffort = readEffort(efforts, 'high', 'AI_OVERVIEW_REASONING_EFFORT') || 'high';
  return { model: getCodexModel(), reasoningEffort, timeoutMs };
}

/** Max characters of the user's custom text. */
export const getCustomTextLimit = () => readPositive(1200, 'AI_OVERVIEW_CUSTOM_TEXT_MAX_CHARS');

export function getTradeAssistantPromptSetting(mode: 'initial' | 'follow_up'): string {
  return readFirst(`AI_TRADE_ASSISTANT_${mode.toUpperCase()}_PROMPT_FILE`);
}

/**
 * The model for direction predictions. It takes precedence over the user's selection for the app.
 */
export function readDirectionModels(provider: DirectionProvider) {
  return provider === 'codex'
    ? {
        model: readFirst('AI_DIRECTION_OPENAI_MODEL'),
        reasoningEffort: readEffort(efforts, 'medium', 'AI_DIRECTION_REASONING_EFFORT'),
        defaultModel: getCodexModel(),
      }
    : {
        model: readFirst('AI_DIRECTION_CLAUDE_MODEL'),
        reasoningEffort: readEffort(
          claudeEfforts,
          'medium',
          'AI_DIRECTION_CLAUDE_EFFORT',
          'AI_DIRECTION_REASONING_EFFORT',
        ),
        defaultModel:
          readFirst('AI_DIRECTION_CLAUDE_STANDARD_MODEL', 'AI_STRATEGY_AUTHOR_CLAUDE_MODEL') ||
          DEFAULT_CLAUDE_MODEL,
      };
}

export type DirectionSettings = ReturnType<typeof readDirectionSettings>;

export function readDirectionSettings() {
  const mode = readFirst('AI_DIRECTION_CONTEXT_MODE').toLowerCase();
  const contextMode: DirectionContextMode = mode === 'edge_signal_pack' ? mode : 'bars_only_ohlcv';
  return {
    contextMode,
    customTextLimit: readPositive(
      1200,
      'AI_DIRECTION_CUSTOM_TEXT_MAX_CHARS',
      'AI_OVERVIEW_CUSTOM_TEXT_MAX_CHARS',
    ),
    timeoutMs: readPositive(90_000, 'AI_DIRECTION_TIMEOUT_MS', 'AI_OVERVIEW_TIMEOUT_MS'),
    /** Max difference between now and the time of the latest price, in either direction. */
    staleAfterMs: readPositive(300_000, 'AI_DIRECTION_STALE_DATA_MS'),
    withRegimePlan: readFirst('AI_DIRECTION_INCLUDE_REGIME_PLAN').toLowerCase() === 'true',
    promptFile: readFirst('AI_DIRECTION_PREDICTION_PROMPT_FILE'),
    lastPromptFile: resolveConfiguredDataPath(
      process.env['AI_DIRECTION_LAST_PROMPT_FILE'],
      'logs/ai_direction_prediction_last_prompt.txt',
    ),
  };
}

/** The model for news research. Empty to use the one for direction predictions. */
export function readNewsModel(provider: DirectionProvider) {
  return provider === 'codex'
    ? {
        model: readFirst('AI_NEWS_CODEX_MODEL'),
        reasoningEffort: readEffort(efforts, '', 'AI_NEWS_CODEX_REASONING_EFFORT'),
      }
    : {
        model: readFirst('AI_NEWS_CLAUDE_MODEL'),
        reasoningEffort: readEffort(claudeEfforts, '', 'AI_NEWS_CLAUDE_EFFORT'),
      };
}

/** How long news are cached, in ms. */
export const getNewsCacheTtlMs = () => readPositive(12 * 3_600_000, 'AI_NEWS_CACHE_TTL_MS');
