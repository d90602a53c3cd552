import type { AiProviderId } from '../../shared/ai-providers';

/** Hidden settings, sent back on every save so that they aren't lost. */
export const hiddenSettingKeys: readonly string[] = [
  // The news catalyst doesn't run through Gemini.
  'AI_NEWS_GEMINI_MODEL',
  'TELEMETRY_ENABLED',
  'TELEMETRY_ERROR_ENDPOINT',
];

export { aiAgentIds as settingsAgentIds } from '../foundation/onboarding';

/** The agent whose model catalog supplies a setting's options. */
export const modelSettingAgent: Readonly<Record<string, AiProviderId>> = {
  AI_OVERVIEW_CODEX_MODEL: 'codex',
  AI_DIRECTION_OPENAI_MODEL: 'codex',
  AI_NEWS_CODEX_MODEL: 'codex',
  AI_OVERVIEW_GEMINI_MODEL: 'gemini',
  AI_DIRECTION_CLAUDE_MODEL: 'claude',
  AI_NEWS_CLAUDE_MODEL: 'claude',
};
