import { afterEach, expect, it } from 'vitest';
import type { AiProviderId } from '../../../shared/ai-providers';
import { resolveAiProviderPreference, resolveCopilotProviderPreference } from './index';

afterEach(() => localStorage.clear());

const all: AiProviderId[] = ['claude', 'codex', 'gemini'];
const two: AiProviderId[] = ['codex', 'claude'];
const [preferred, copilot, lastUsed] = [
  'strategy_ai_authoring_provider',
  'watchlist_copilot_provider',
  'strategy_chat_last_provider',
];

it.each<[Record<string, string>, AiProviderId[], AiProviderId, AiProviderId]>([
  [{}, all, 'codex', 'codex'],
  [{ [lastUsed]: 'claude' }, all, 'claude', 'codex'],
  [{ [preferred]: 'gemini', [lastUsed]: 'claude' }, all, 'gemini', 'gemini'],
  // No further search if the preferred tool isn't supported.
  [{ [preferred]: 'gemini', [lastUsed]: 'claude' }, two, 'codex', 'codex'],
  [{ [preferred]: 'claude', [copilot]: 'gemini' }, all, 'claude', 'gemini'],
  [{ [preferred]: 'claude', [copilot]: 'gemini' }, two, 'claude', 'claude'],
  [{ [preferred]: 'Claude', [copilot]: 'openai', [lastUsed]: '"claude"' }, all, 'codex', 'codex'],
])(
  'with %j stored and %j supported, resolves to %s, in the copilot to %s',
  (stored, supported, ...asked) => {
    for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
    const choice = { supported, fallback: 'codex' as const };
    expect([resolveAiProviderPreference(choice), resolveCopilotProviderPreference(choice)]).toEqual(
      asked,
    );
  },
);
