import type { AiProviderId } from '../../../shared/ai-providers';

export const agentDisplayNames: Record<AiProviderId, string> = {
  codex: 'Codex',
  claude: 'Claude Code',
  gemini: 'Gemini',
};

/** For narrow layouts. */
export const agentShortNames = { codex: 'Codex', claude: 'Claude', gemini: 'Gemini' } as const;
