import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { detectTextDirection } from '../i18n';
import {
  listConversationSummaries,
  loadCopilotConversations,
  removeStoredConversation,
  saveCurrentConversation,
  type StoredChatMessage,
} from './index';

const historyKey = 'watchlist_copilot_chat_history_v2';
const dayHistoryKey = 'watchlist_copilot_chat_history_v1';
const now = new Date('2026-06-10T15:00:00Z');
const DAY_MS = 24 * 60 * 60 * 1000;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  localStorage.clear();
});

function say(content: string, role: StoredChatMessage['role'] = 'user'): StoredChatMessage {
  return { id: `${role}_1`, role, content };
}

function store(conversations: object[]): void {
  localStorage.setItem(historyKey, JSON.stringify({ conversations }));
}

describe('saving the current conversation', () => {
  it('updates its title and messages, keeps createdAt, and moves it to the top', () => {
    const question = { ...say('What moves\n AAPL?'), createdAt: now.toISOString() };
    saveCurrentConversation('first', [{ ...question, ...{ imagePreviewUrl: 'blob:1' } }, say(' ')]);
    vi.setSystemTime(now.getTime() + 60_000);
    saveCurrentConversation('second', [say('Hi', 'assistant')]);
    vi.setSystemTime(now.getTime() + 120_000);
    saveCurrentConversation('first', [question, say('News.', 'assistant')]);

    expect(listConversationSummaries()).toEqual([
      {
        id: 'first',
        title: 'What moves AAPL?',
        updatedAt: '2026-06-10T15:02:00.000Z',
        messageCount: 2,
      },
      expect.objectContaining({ id: 'second', title: 'Hi' }),
    ]);
    expect(loadCopilotConversations()[0]?.createdAt).toBe(now.toISOString());
  });

  it('merges the messages of two windows by their time', () => {
    const at = (minute: number, content: string) => ({
      ...say(content),
      createdAt: new Date(now.getTime() + minute * 60_000).toISOString(),
    });
    const shared = at(0, 'Shared');
    saveCurrentConversation('day', [shared, at(1, 'Left 1')]);
    saveCurrentConversation('day', [shared, at(2, 'Right'), at(4, 'x'.repeat(20_001))]);
    saveCurrentConversation('day', [shared, at(1, 'Left 1'), at(3, 'Left 2')]);
    saveCurrentConversation('day', [shared, at(2, 'Right'), at(4, 'x'.repeat(20_001))]);
    const contents = loadCopilotConversations()[0]?.messages.map(({ content }) => content);
    expect(contents).toEqual(['Shared', 'Left 1', 'Right', 'Left 2', 'x'.repeat(20_000)]);
  });

  it('truncates messages to 20,000 characters', () => {
    const message = { ...say('a'.repeat(25_000)), chart: 'AAPL' };
    saveCurrentConversation('long', [message]);
    expect(loadCopilotConversations()[0]?.messages).toEqual([say('a'.repeat(20_000))]);
  });

  it('drops the oldest conversations beyond the storage limit', () => {
    const longChat = Array.from({ length: 45 }, () => say('a'.repeat(20_000)));
    for (const [minute, id] of ['oldest', 'older', 'newest'].entries()) {
      vi.setSystemTime(now.getTime() + minute * 60_000);
      saveCurrentConversation(id, longChat);
    }
    expect(loadCopilotConversations().map(({ id }) => id)).toEqual(['newest', 'older']);
  });

  it('removes an empty conversation, and the storage key with the last one', () => {
    saveCurrentConversation('blank', [say('  ')]);
    expect(localStorage.getItem(historyKey)).toBeNull();
    saveCurrentConversation('a', [say('Hello')]);
    saveCurrentConversation('b', [say('Hello')]);
    saveCurrentConversation('a', []);
    expect(loadCopilotConversations()).toHaveLength(1);
    removeStoredConversation('b');
    expect(localStorage.getItem(historyKey)).toBeNull();
  });
});

describe('loading the history', () => {
  it('returns the 30 newest of the last 30 days, each with its last 100 messages', () => {
    const messages = Array.from({ length: 150 }, (_, index) => say(`Message ${index}`));
    const ages = [...Array.from({ length: 31 }, (_, index) => index / 2), 31];
    store([
      { id: 'broken', messages: 'none' },
      { id: 'empty', messages: [say(' '), { role: 'system', content: 'x' }, null] },
      ...ages.map((days) => ({
        id: `${days}`,
        updatedAt: new Date(now.getTime() - days * DAY_MS).toISOString(),
        messages,
      })),
    ]);
    const conversations = loadCopilotConversations();
    expect(conversations.map(({ id }) => Number(id))).toEqual(ages.slice(0, 30));
    expect(conversations[0]?.messages).toEqual(messages.slice(50));
  });

  it('fills missing fields with defaults', () => {
    store([
      { title: ' ', messages: [{ role: 'assistant', content: 'Hi' }, say('📈'.repeat(100))] },
    ]);
    expect(loadCopilotConversations()).toEqual([
      {
        id: expect.stringMatching(/^conv_\d+_\w{1,7}$/) as string,
        title: `${'📈'.repeat(79)}…`,
        createdAt: now.toISOString(),
        updatedAt: now.toISOString(),
        messages: [
          {
            id: expect.stringMatching(/^restored_\d+_/) as string,
            role: 'assistant',
            content: 'Hi',
          },
          say('📈'.repeat(100)),
        ],
      },
    ]);
  });

  it.each(['[', '7', '{"conversations": {}}'])('is empty when %j is stored', (text) => {
    localStorage.setItem(historyKey, text);
    expect(loadCopilotConversations()).toEqual([]);
  });
});

describe('migrating the legacy one-day chat', () => {
  const keepDay = (date: unknown) =>
    localStorage.setItem(dayHistoryKey, JSON.stringify({ date, messages: [say('Old'), say('')] }));

  it('creates a conversation dated noon of that day, and deletes the legacy key', () => {
    keepDay('2026-05-29');
    const [moved] = loadCopilotConversations();
    expect(moved).toMatchObject({ title: 'Old', messages: [say('Old')] });
    expect(new Date(moved?.updatedAt ?? '')).toEqual(new Date(2026, 4, 29, 12));
    expect(localStorage.getItem(dayHistoryKey)).toBeNull();
    expect(loadCopilotConversations()).toEqual([moved]);
  });

  it('drops a chat that is too old, and keeps one with an invalid date', () => {
    keepDay('2026-04-01');
    expect(loadCopilotConversations()).toEqual([]);
    expect(localStorage).toHaveLength(0);
    keepDay('yesterday');
    expect(loadCopilotConversations()).toMatchObject([{ updatedAt: now.toISOString() }]);
  });

  it('keeps the legacy key until the new history is saved', () => {
    keepDay('2026-06-09');
    const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('Full', 'QuotaExceededError');
    });
    expect(loadCopilotConversations()).toMatchObject([{ title: 'Old' }]);
    expect(localStorage.getItem(dayHistoryKey)).not.toBeNull();
    full.mockRestore();
    expect(loadCopilotConversations()).toMatchObject([{ title: 'Old' }]);
    expect(localStorage.getItem(dayHistoryKey)).toBeNull();
  });
});

it.each([
  ['מה קורה עם AAPL היום?', 'rtl'],
  ['The letter א in English', 'ltr'],
  ['א', 'rtl'],
  ['12.5%', 'ltr'],
])('detects the direction of "%s" as %s', (text, direction) => {
  expect(detectTextDirection(text)).toBe(direction);
});
