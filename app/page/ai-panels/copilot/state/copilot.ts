import { createContext, use } from 'react';
import { createStore, useStore } from '../../../foundation/store';
import { createAgentState } from '../agent/agent-choice';
import type { Copilot } from '../types';
import type { ChatState } from './conversation';

export const createCopilot = (
  chat: Copilot['chat'],
  host: ReturnType<Copilot['host']['get']>,
): Copilot => ({ chat, agent: createStore(createAgentState()), host: createStore(host) });

export const CopilotContext = createContext<Copilot | null>(null);

export function useCopilot(): Copilot {
  const copilot = use(CopilotContext);
  if (!copilot) throw new Error('This belongs inside the copilot panel.');
  return copilot;
}

/** Selects a part of the chat's state, and re-renders only when that changes. */
export function useChat<Value>(select: (state: ChatState) => Value): Value {
  return useStore(useCopilot().chat, select);
}

export const useIsPending = (draft: object): boolean =>
  useChat(({ pendingDrafts }) => pendingDrafts.some((card) => card.draft === draft));

export const useIsSending = (): boolean => useChat((state) => state.activeAbort !== null);

/** The subject of the panel's texts and prompts: the selected symbol, or else the portfolio. */
export function useSymbolScope(): string {
  return useStore(useCopilot().host, ({ symbol, t }) => symbol ?? t('copilot.portfolioScope'));
}
