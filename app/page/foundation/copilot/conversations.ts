import { isRecord, readText, toMilliseconds } from '../../../shared/value-readers';
import type { CopilotCard, CopilotTurn } from '../../../shared/copilot-messages';
import { readStored, removeStored, writeStored } from '../store';

/** The stored form of a message: its text, and which strategies its cards showed. */
export interface StoredChatMessage extends CopilotTurn {
  id: string;
  /** What it proposes and the user hasn't decided yet. */
  cards?: CopilotCard[];
}

/** Times are ISO 8601. */
export interface CopilotConversation {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  /** Oldest first. */
  messages: StoredChatMessage[];
}

export interface ConversationSummary {
  id: string;
  title: string;
  updatedAt: string;
  messageCount: number;
}

const historyKey = 'watchlist_copilot_chat_history_v2';
/** Earlier versions kept the chat of one day. */
const dayHistoryKey = 'watchlist_copilot_chat_history_v1';

const MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;
const MAX_CONVERSATIONS = 30;
const MAX_MESSAGES = 100;
const MAX_MESSAGE_LENGTH = 20_000;
/** The browser has room for some 5 million characters, which watchlist and strategies need too. */
const MAX_CHARACTERS = 2_000_000;
const MAX_TITLE_LENGTH = 80;

/** Returns `<kind>_<milliseconds>_<random base-36 digits>`. */
export const newRecordId = (kind: string, digits: number): string =>
  `${kind}_${Date.now()}_${Math.random()
    .toString(36)
    .slice(2, 2 + digits)}`;

export const newConversationId = (): string => newRecordId('conv', 7);

/** The start of the user's first message, or of the copilot's if the user wrote none. */
function conversationTitle(messages: readonly CopilotTurn[]): string {
  const { content = '' } = messages.find(({ role }) => role === 'user') ?? messages[0] ?? {};
  // Splits by code point, so that no emoji is cut in half.
  const title = [...content.replace(/\s+/g, ' ').trim()];
  if (title.length <= MAX_TITLE_LENGTH) return title.join('');
  return `${title.slice(0, MAX_TITLE_LENGTH - 1).join('')}…`;
}

const isCard = (value: unknown): value is CopilotCard =>
  isRecord(value) && typeof value['type'] === 'string';

function restoreChatMessage(value: unknown): StoredChatMessage | null {
  if (!isRecord(value)) return null;
  const { id, role, content, createdAt, strategyIds, cards } = value;
  if (role !== 'user' && role !== 'assistant') return null;
  if (typeof content !== 'string' || !content.trim()) return null;
  return {
    id: typeof id === 'string' && id ? id : newRecordId('restored', 5),
    role,
    content,
    ...(typeof createdAt === 'string' && { createdAt }),
    ...(Array.isArray(strategyIds) && { strategyIds: strategyIds.map(readText) }),
    ...(Array.isArray(cards) && { cards: cards.filter(isCard) }),
  };
}

function restoreMessages(value: unknown): StoredChatMessage[] {
  if (!Array.isArray(value)) return [];
  return value
    .map(restoreChatMessage)
    .filter((message) => message !== null)
    .slice(-MAX_MESSAGES);
}

function restoreConversation(value: unknown): CopilotConversation | null {
  if (!isRecord(value)) return null;
  const messages = restoreMessages(value['messages']);
  if (messages.length === 0) return null;
  const textOf = (field: string) => (typeof value[field] === 'string' ? value[field] : '');
  const updatedAt = textOf('updatedAt') || new Date().toISOString();
  return {
    id: textOf('id') || newConversationId(),
    title: textOf('title').trim() ? textOf('title') : conversationTitle(messages),
    createdAt: textOf('createdAt') || updatedAt,
    updatedAt,
    messages,
  };
}

const lengthOf = ({ messages }: CopilotConversation): number =>
  messages.reduce(
    (length, { content, cards }) =>
      length + content.length + (cards ? JSON.stringify(cards).length : 0),
    0,
  );

/** Drops conversations beyond the age and count limits, and sorts the rest, newest first. */
function pruneConversations(conversations: CopilotConversation[]): CopilotConversation[] {
  const oldest = Date.now() - MAX_AGE_MS;
  const timeOf = ({ updatedAt }: CopilotConversation) => toMilliseconds(updatedAt);
  return conversations
    .filter((conversation) => (timeOf(conversation) ?? oldest) >= oldest)
    .sort((left, right) => (timeOf(right) ?? 0) - (timeOf(left) ?? 0))
    .slice(0, MAX_CONVERSATIONS);
}

/** When storage is full, the chat continues on screen but isn't saved. */
function saveConversations(conversations: CopilotConversation[]): void {
  let characters = 0;
  const kept = pruneConversations(conversations).filter((conversation, index) => {
    characters += lengthOf(conversation);
    return index === 0 || characters <= MAX_CHARACTERS;
  });
  if (kept.length > 0) writeStored(historyKey, { conversations: kept });
  else removeStored(historyKey);
}

/** Null when there is no history, or none that can be read. */
function readHistory(): CopilotConversation[] | null {
  const stored = readStored(historyKey);
  if (stored === null) return null;
  const conversations = isRecord(stored) ? stored['conversations'] : null;
  if (!Array.isArray(conversations)) return [];
  return pruneConversations(
    conversations.map(restoreConversation).filter((conversation) => conversation !== null),
  );
}

/** Migrates the legacy one-day chat to a conversation. */
function moveDayHistory(): CopilotConversation[] {
  const stored = readStored(dayHistoryKey);
  if (!isRecord(stored)) return [];
  const noon = toMilliseconds(`${readText(stored['date'])}T12:00:00`) ?? Date.now();
  const updatedAt = new Date(noon).toISOString();
  const day = restoreConversation({ messages: stored['messages'], updatedAt });
  const conversations = pruneConversations(day ? [day] : []);
  if (conversations.length > 0) {
    saveConversations(conversations);
    // Storage may have no room for both; the old chat then stays until it can be migrated.
    if (!readHistory()) return conversations;
  }
  removeStored(dayHistoryKey);
  return conversations;
}

/** Returns the stored conversations, newest first. */
export function loadCopilotConversations(): CopilotConversation[] {
  return readHistory() ?? moveDayHistory();
}

/** Returns the entries of the conversation picker. */
export function listConversationSummaries(): ConversationSummary[] {
  return loadCopilotConversations().map(({ id, title, updatedAt, messages }) => ({
    id,
    title,
    updatedAt,
    messageCount: messages.length,
  }));
}

/** Adds the messages that another window has saved, by their time. */
function mergeMessages(
  own: StoredChatMessage[],
  stored: readonly StoredChatMessage[],
): StoredChatMessage[] {
  // Not by id: older messages have none, and get a new one at each read.
  const keyOf = ({ role, createdAt, content }: StoredChatMessage) =>
    `${role} ${createdAt} ${content}`;
  const known = new Set(own.map(keyOf));
  const merged = [...own];
  for (const message of stored.filter((candidate) => !known.has(keyOf(candidate)))) {
    const { createdAt = '' } = message;
    const next = merged.findIndex((other) => (other.createdAt ?? '') > createdAt);
    merged.splice(next < 0 ? merged.length : next, 0, message);
  }
  return merged.slice(-MAX_MESSAGES);
}

/** Saves the current conversation, which may be open in another window too. */
export function saveCurrentConversation(id: string, messages: readonly StoredChatMessage[]): void {
  const own = restoreMessages(messages).map((message) => ({
    ...message,
    content: message.content.slice(0, MAX_MESSAGE_LENGTH),
  }));
  if (own.length === 0) return removeStoredConversation(id);
  const stored = loadCopilotConversations();
  const known = stored.find((conversation) => conversation.id === id);
  const merged = mergeMessages(own, known?.messages ?? []);
  const now = new Date().toISOString();
  const conversation = {
    id,
    title: conversationTitle(merged),
    createdAt: known?.createdAt ?? now,
    updatedAt: now,
    messages: merged,
  };
  saveConversations([conversation, ...stored.filter((other) => other !== known)]);
}

export function removeStoredConversation(id: string): void {
  const stored = loadCopilotConversations();
  const others = stored.filter((conversation) => conversation.id !== id);
  if (others.length < stored.length) saveConversations(others);
}
