/** A field that isn't a string counts as absent. An empty string is an invalid value. */
import type { AiProviderId } from '../shared/ai-providers';
import { InvalidInputError } from '../shared/errors';
import type { Language } from './types';

export const LANGUAGE_NAMES: Record<Language, string> = { en: 'English', he: 'Hebrew' };

const PROVIDERS: readonly AiProviderId[] = ['codex', 'gemini', 'claude'];

const readWord = (value: unknown, fallback: string) =>
  typeof value === 'string' ? value.trim().toLowerCase() : fallback;

export function readLanguage(value: unknown): Language {
  const language = readWord(value, 'en');
  if (language === 'en' || language === 'he') return language;
  throw new InvalidInputError('language must be "en" or "he"');
}

export function findProvider(value: unknown, fallback: AiProviderId): AiProviderId | undefined {
  const word = readWord(value, fallback);
  return PROVIDERS.find((provider) => provider === word);
}

export function readProvider(value: unknown): AiProviderId {
  const provider = findProvider(value, 'codex');
  if (provider) return provider;
  throw new InvalidInputError('provider must be "codex", "gemini", or "claude"');
}
