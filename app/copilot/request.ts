/** Parsers shared by the chat and analysis requests. */
import { readRequestedSelection, type AiProviderCatalog } from '../ai-provider-config';
import { TOOL_NAMES } from '../ai_service';
import { readAiProviderId } from '../shared/agent-texts';
import { InvalidInputError } from '../shared/errors';
import { isRecord } from '../shared/value-readers';
import type { Agent, CopilotContext, Language } from './types';

export type RequestBody = Record<string, unknown>;

export function readContext({ context }: RequestBody): CopilotContext {
  if (!isRecord(context)) throw new InvalidInputError('context object is required.');
  return context;
}

export function readLanguage({ language }: RequestBody): Language {
  return language === 'he' ? 'he' : 'en';
}

export function resolveAgent(body: RequestBody, aiProviders: AiProviderCatalog): Agent {
  const provider = readAiProviderId(body['provider']);
  const requested = readRequestedSelection(body['providerConfig']);
  const { model, reasoningEffort } = aiProviders.resolveProviderRuntimeConfig(provider, requested);
  return { provider, providerLabel: TOOL_NAMES[provider], model, reasoningEffort };
}

/** Adds `generatedAt` if the context has none. */
export function withGeneratedAt(context: CopilotContext, generatedAt: string): CopilotContext {
  return { ...context, generatedAt: context['generatedAt'] || generatedAt };
}
