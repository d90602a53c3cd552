import { AI_PROVIDER_IDS, type AiProviderId } from '../../../shared/ai-providers';
import { readStoredText, writeStoredText } from '../store';

/** The default agent tool of each panel. Stored as plain text, not JSON. */

/** The tool that the user prefers everywhere. */
const preferredKey = 'strategy_ai_authoring_provider';
/** The tool last selected in the copilot. */
const copilotKey = 'watchlist_copilot_provider';
/** Written by earlier versions. */
const lastUsedKey = 'strategy_chat_last_provider';

/** Answers until the user has chosen a tool. */
const DEFAULT_PROVIDER: AiProviderId = 'codex';

function readProvider(key: string, supported: readonly string[]): AiProviderId | null {
  const stored = readStoredText(key) ?? '';
  return supported.includes(stored) ? (stored as AiProviderId) : null;
}

export const saveAiAuthoringProvider = (provider: AiProviderId): void =>
  void writeStoredText(preferredKey, provider);

export const saveCopilotProvider = (provider: AiProviderId): void =>
  void writeStoredText(copilotKey, provider);

/** Returns the preferred tool, the default if that tool isn't supported, or null if none is set. */
export function readAiAuthoringProvider(
  supported: readonly AiProviderId[] = AI_PROVIDER_IDS,
): AiProviderId | null {
  const preferred = readProvider(preferredKey, AI_PROVIDER_IDS);
  return preferred && !supported.includes(preferred) ? DEFAULT_PROVIDER : preferred;
}

/** For the panels that follow the copilot. */
export const resolveCopilotProviderPreference = (): AiProviderId =>
  readProvider(copilotKey, AI_PROVIDER_IDS) ?? readAiAuthoringProvider() ?? DEFAULT_PROVIDER;

export const resolveAiProviderPreference = (
  supported: readonly AiProviderId[] = AI_PROVIDER_IDS,
): AiProviderId =>
  readAiAuthoringProvider(supported) ?? readProvider(lastUsedKey, supported) ?? DEFAULT_PROVIDER;
