/** Parsers shared by the chat and analysis requests. */
import { readRequestedSelection, type AiProviderCatalog } from '../ai-provider-config';
import { agentDisplayNames, findAiProvider } from '../shared/ai-providers';
import { InvalidInputError } from '../shared/errors';
import type { Language } from '../shared/languages';
import { isRecord, readText } from '../shared/value-readers';
import type { Agent, CopilotContext } from './types';

export type RequestBody = Record<string, unknown>;

export function readContext({ context }: RequestBody): CopilotContext {
  // Lists and plain values are refused along with a missing context, since later steps read it by
  // key.
  if (!isRecord(context)) throw new InvalidInputError('context object is required.');
  return context;
}

export function readLanguage({ language }: RequestBody): Language {
  // Only the exact text "he" selects Hebrew; a missing value or "HE" gives English.
  return language === 'he' ? 'he' : 'en';
}

export function resolveAgent(body: RequestBody, aiProviders: AiProviderCatalog): Agent {
  // Case and outer spaces don't matter, and an unknown or missing provider becomes codex. This
  // comes first because the model and the effort are resolved for the provider found here.
  const provider = findAiProvider(readText(body['provider']).trim().toLowerCase()) ?? 'codex';
  const requested = readRequestedSelection(body['providerConfig']);
  const { model, reasoningEffort } = aiProviders.resolveProviderRuntimeConfig(provider, requested);
  return { provider, providerLabel: agentDisplayNames[provider], model, reasoningEffort };
}

/** Adds `generatedAt` if the context has none. */
export function withGeneratedAt(context: CopilotContext, generatedAt: string): CopilotContext {
  // An empty generatedAt counts as none. The result is a new object, so the caller's context stays
  // unchanged.
  return { ...context, generatedAt: context['generatedAt'] || generatedAt };
}
