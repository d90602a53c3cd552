/** A field that isn't a string counts as absent. An empty string is an invalid value. */
import { findAiProvider, type AiProviderId } from '../shared/ai-providers';
import { InvalidInputError } from '../shared/errors';
import type { Language } from '../shared/languages';

const readWord = (value: unknown, fallback: string) =>
  typeof value === 'string' ? value.trim().toLowerCase() : fallback;

export function readLanguage(value: unknown): Language {
  const language = readWord(value, 'en');
  if (language === 'en' || language === 'he') return language;
  throw new InvalidInputError('language must be "en" or "he"');
}

export function findProvider(value: unknown, fallback: AiProviderId): AiProviderId | undefined {
  return findAiProvider(readWord(value, fallback));
}

export function readProvider(value: unknown): AiProviderId {
  const provider = findProvider(value, 'codex');
  if (provider) return provider;
  throw new InvalidInputError('provider must be "codex", "gemini", or "claude"');
}
