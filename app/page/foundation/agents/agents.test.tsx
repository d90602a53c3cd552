import { afterEach, expect, it } from 'vitest';
import type { AiProviderId } from '../../../shared/ai-providers';
import { resolveAiProviderPreference, resolveCopilotProviderPreference } from './index';

afterEach(() => localStorage.clear());

const two: AiProviderId[] = ['codex', 'claude'];
const [preferred, copilot, lastUsed] = [
  'strategy_ai_authoring_provider',
  'watchlist_copilot_provider',
  'strategy_chat_last_provider',
];

it.each<[Record<string, string>, AiProviderId, AiProviderId, AiProviderId]>([
  [{}, 'codex', 'codex', 'codex'],
  [{ [lastUsed]: 'claude' }, 'codex', 'claude', 'claude'],
  // No further search if the preferred tool isn't supported.
  [{ [preferred]: 'gemini', [lastUsed]: 'claude' }, 'gemini', 'gemini', 'codex'],
  [{ [preferred]: 'claude', [copilot]: 'gemini' }, 'gemini', 'claude', 'claude'],
  [
    { [preferred]: 'Claude', [copilot]: 'openai', [lastUsed]: '"claude"' },
    'codex',
    'codex',
    'codex',
  ],
])(
  'with %j stored, the copilot uses %s, other panels %s, and those without Gemini %s',
  (stored, ...expected) => {
    for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
    expect([
      resolveCopilotProviderPreference(),
      resolveAiProviderPreference(),
      resolveAiProviderPreference(two),
    ]).toEqual(expected);
  },
);
