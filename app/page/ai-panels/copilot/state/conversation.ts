/** Selects the current conversation, and adds the panel's own messages. */
import type { CodedText } from '../../../../shared/coded-texts';
import {
  loadCopilotAlerts,
  loadCopilotConversations,
  newConversationId,
  newRecordId,
  removeStoredConversation,
  type CopilotConversation,
} from '../../../foundation/copilot';
import type { Copilot, CopilotChatMessage, DraftCard } from '../types';
import { dropDraft, isDraftCard, isPortfolioCard } from './drafts';
import { hideAlerts, loadHiddenAlertKeys } from './hidden-alerts';

/** State of one conversation, reset with it. */
const blankConversation = () => ({
  conversationId: newConversationId(),
  chatMessages: [] as CopilotChatMessage[],
  composerText: '',
  /** The answer streamed so far. */
  liveText: '',
  statusText: null as string | null,
  errorText: null as string | CodedText | null,
  /** Set while a reply is pending. After an abort, the rest of that reply is ignored. */
  activeAbort: null as AbortController | null,
  /** True while the panel accepts screenshots. */
  importMode: false,
  convertingImage: false,
  /** Only a pending draft's card has buttons. Drafts are compared by identity. */
  pendingDrafts: [] as readonly DraftCard[],
});

export interface ChatState extends ReturnType<typeof blankConversation> {
  strategyIntroVisible: boolean;
  fullScreen: boolean;
  /** Drafts whose confirmation request is pending. */
  confirmingDrafts: readonly object[];
  hiddenAlertKeys: ReadonlySet<string>;
}

/** Only proposals that wait for the user are stored. */
const restoreConversation = ({ id, messages }: CopilotConversation) => ({
  conversationId: id,
  chatMessages: messages,
  pendingDrafts: messages.flatMap(({ cards = [] }) => cards.filter(isDraftCard)),
});

export const createChatState = (stored?: CopilotConversation): ChatState => ({
  ...blankConversation(),
  ...(stored && restoreConversation(stored)),
  strategyIntroVisible: false,
  fullScreen: false,
  confirmingDrafts: [],
  hiddenAlertKeys: loadHiddenAlertKeys(),
});

export function appendMessage(
  { chat }: Copilot,
  role: CopilotChatMessage['role'],
  content: string,
  extras: Partial<CopilotChatMessage> = {},
): void {
  const id = newRecordId(role, 5);
  const message = { id, role, content, createdAt: new Date().toISOString(), ...extras };
  chat.set(({ chatMessages }) => ({ chatMessages: [...chatMessages, message] }));
}

export function findLastUserText({ chat }: Copilot): string | null {
  return chat.get().chatMessages.findLast(({ role }) => role === 'user')?.content ?? null;
}

/** For async work: the returned function tells whether the same conversation is still open. */
export function watchConversation({ chat }: Copilot): () => boolean {
  const { conversationId } = chat.get();
  return () => chat.get().conversationId === conversationId;
}

/** Keeps the streamed part of an interrupted reply in the chat. */
export function keepLiveText(copilot: Copilot): void {
  const text = copilot.chat.get().liveText.trim();
  copilot.chat.set({ liveText: '' });
  if (text) appendMessage(copilot, 'assistant', text);
}

/** Aborts the pending reply, and the agent's turn on the server. What has streamed is kept. */
export function stopResponse({ chat }: Copilot): void {
  chat.get().activeAbort?.abort();
}

function replaceConversation(copilot: Copilot, next: Partial<ChatState>): void {
  const { chat } = copilot;
  stopResponse(copilot);
  for (const { imagePreviewUrl } of chat.get().chatMessages) {
    if (imagePreviewUrl) URL.revokeObjectURL(imagePreviewUrl);
  }
  chat.set({ ...blankConversation(), ...next });
}

/** An import ends with its last draft. */
export function cancelDraft(copilot: Copilot, draft: object, text: string): void {
  const isImporting = () => copilot.chat.get().pendingDrafts.some(isPortfolioCard);
  const wasImporting = isImporting();
  dropDraft(copilot, draft);
  if (wasImporting && !isImporting()) copilot.chat.set({ importMode: false });
  copilot.chat.set({ errorText: null });
  appendMessage(copilot, 'assistant', text);
}

/** Hides the existing alerts from the new chat. */
export function startNewChat(copilot: Copilot): void {
  const hiddenAlertKeys = hideAlerts(copilot.chat.get().hiddenAlertKeys, loadCopilotAlerts());
  replaceConversation(copilot, { hiddenAlertKeys });
}

/** Returns false when the conversation is no longer stored. */
export function openConversation(copilot: Copilot, id: string): boolean {
  const stored = loadCopilotConversations().find((conversation) => conversation.id === id);
  if (!stored) return false;
  replaceConversation(copilot, { ...restoreConversation(stored), strategyIntroVisible: false });
  return true;
}

export function deleteConversation(copilot: Copilot, id: string): void {
  // Must come first: leaving a conversation saves the streamed part of its reply.
  if (id === copilot.chat.get().conversationId) startNewChat(copilot);
  removeStoredConversation(id);
}

function hasUnfinishedImport({ importMode, chatMessages, ...chat }: ChatState): boolean {
  if (!importMode) return false;
  if (chat.composerText.trim() || chat.convertingImage) return true;
  if (chat.activeAbort ?? chat.pendingDrafts.some(isPortfolioCard)) return true;
  // The previously sent rows may have led to a question or an error.
  const lastSent = chatMessages.findLastIndex(({ role }) => role === 'user');
  return (
    lastSent >= 0 && !chatMessages.slice(lastSent).some(({ cards }) => cards?.some(isPortfolioCard))
  );
}

/** Starts an import, or reopens an unfinished one. */
export function launchPortfolioImport(copilot: Copilot): void {
  const { t } = copilot.host.get();
  if (hasUnfinishedImport(copilot.chat.get())) return copilot.chat.set({ fullScreen: true });
  const intro = `### ${t('copilot.import.instructionsTitle')}\n\n${t('copilot.import.chooseIntro')}`;
  replaceConversation(copilot, { importMode: true, fullScreen: true });
  appendMessage(copilot, 'assistant', intro, { importOptions: true });
}
