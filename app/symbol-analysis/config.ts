/** The settings of the analyses, read at each use: the user may change them while the app runs. */
import { isPositive, readEnvNumber } from '../platform/environment';
import { resolveConfiguredDataPath } from '../python-runtime';
import type { AiProviderId } from '../shared/ai-providers';
import type { DirectionContextMode, DirectionProvider } from '../shared/direction-predictions';

/** The first of the variables that says anything; empty when none does. */
function readFirst(...names: string[]): string {
  return names.map((name) => process.env[name]?.trim()).find(Boolean) ?? '';
}

/** A setting that is no number above 0 leaves the fallback. */
function readAmount(fallback: number, ...names: string[]): number {
  return readEnvNumber(readFirst(...names), fallback, isPositive);
}

const efforts = ['low', 'medium', 'high'];
const claudeEfforts = [...efforts, 'xhigh', 'max'];

/** Empty when nothing is set. */
function readEffort(known: readonly string[], fallback: string, ...names: string[]): string {
  const effort = readFirst(...names).toLowerCase();
  return !effort || known.includes(effort) ? effort : fallback;
}

const STANDARD_CLAUDE_MODEL = 'claude-sonnet-4-6';
const getCodexModel = () => readFirst('AI_OVERVIEW_CODEX_MODEL');

export interface OverviewSettings {
  /** Empty for the tool's own choice, like the effort. */
  model: string;
  reasoningEffort: string;
  timeoutMs: number;
}

/** What answers are written with that the app shows as text. */
export function readOverviewSettings(provider: AiProviderId): OverviewSettings {
  if (provider === 'claude') {
    return {
      model: readFirst('AI_RESEARCH_BRIEFING_CLAUDE_MODEL') || STANDARD_CLAUDE_MODEL,
      reasoningEffort: '',
      timeoutMs: readAmount(240_000, 'AI_RESEARCH_BRIEFING_TIMEOUT_MS'),
    };
  }
  const timeoutMs = readAmount(90_000, 'AI_OVERVIEW_TIMEOUT_MS');
  if (provider === 'gemini') {
    const model = readFirst('AI_OVERVIEW_GEMINI_MODEL') || 'gemini-3.1-pro';
    return { model, reasoningEffort: '', timeoutMs };
  }
  const reasoningEffort = readEffort(efforts, 'high', 'AI_OVERVIEW_REASONING_EFFORT') || 'high';
  return { model: getCodexModel(), reasoningEffort, timeoutMs };
}

/** In characters. */
export const getCustomTextLimit = () => readAmount(1200, 'AI_OVERVIEW_CUSTOM_TEXT_MAX_CHARS');

export function getTradeAssistantPromptSetting(mode: 'initial' | 'follow_up'): string {
  return readFirst(`AI_TRADE_ASSISTANT_${mode.toUpperCase()}_PROMPT_FILE`);
}

/** Which model predicts directions. The settings go before the user's choice for the whole app. */
export function readDirectionModels(provider: DirectionProvider) {
  return provider === 'codex'
    ? {
        model: readFirst('AI_DIRECTION_OPENAI_MODEL'),
        reasoningEffort: readEffort(efforts, 'medium', 'AI_DIRECTION_REASONING_EFFORT'),
        standardModel: getCodexModel(),
      }
    : {
        model: readFirst('AI_DIRECTION_CLAUDE_MODEL'),
        reasoningEffort: readEffort(
          claudeEfforts,
          'medium',
          'AI_DIRECTION_CLAUDE_EFFORT',
          'AI_DIRECTION_REASONING_EFFORT',
        ),
        standardModel:
          readFirst('AI_DIRECTION_CLAUDE_STANDARD_MODEL', 'AI_STRATEGY_AUTHOR_CLAUDE_MODEL') ||
          STANDARD_CLAUDE_MODEL,
      };
}

export type DirectionSettings = ReturnType<typeof readDirectionSettings>;

export function readDirectionSettings() {
  const mode = readFirst('AI_DIRECTION_CONTEXT_MODE').toLowerCase();
  const contextMode: DirectionContextMode = mode === 'edge_signal_pack' ? mode : 'bars_only_ohlcv';
  return {
    contextMode,
    customTextLimit: readAmount(
      1200,
      'AI_DIRECTION_CUSTOM_TEXT_MAX_CHARS',
      'AI_OVERVIEW_CUSTOM_TEXT_MAX_CHARS',
    ),
    timeoutMs: readAmount(90_000, 'AI_DIRECTION_TIMEOUT_MS', 'AI_OVERVIEW_TIMEOUT_MS'),
    /** How far from now the newest price may lie, either way. */
    staleAfterMs: readAmount(300_000, 'AI_DIRECTION_STALE_DATA_MS'),
    withRegimePlan: readFirst('AI_DIRECTION_INCLUDE_REGIME_PLAN').toLowerCase() === 'true',
    promptFile: readFirst('AI_DIRECTION_PREDICTION_PROMPT_FILE'),
    lastPromptFile: resolveConfiguredDataPath(
      process.env['AI_DIRECTION_LAST_PROMPT_FILE'],
      'logs/ai_direction_prediction_last_prompt.txt',
    ),
  };
}

/** Which model researches news; empty for the one that predicts directions. */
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

/** How long found news are taken as they are, in ms. */
export const getNewsLifetimeMs = () => readAmount(12 * 3_600_000, 'AI_NEWS_CACHE_TTL_MS');
