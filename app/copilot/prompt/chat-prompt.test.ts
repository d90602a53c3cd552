/*
 * Tests the chat prompt as a whole string, and the cleaning of the history that goes into it. Most
 * cases build a prompt from one shared context and either match its sections or parse the context
 * JSON back out of it. Environment variables select the API URL and the template file, and are
 * reset after each test.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { buildWatchlistCopilotPrompt } from './chat-prompt';
import { sanitizeWatchlistCopilotHistory } from './history';
import { dataRoot } from '../../../tests/helpers/own-data-root';

// Without this, the API URL or template file of one test would carry over into the next.
afterEach(() => vi.unstubAllEnvs());

/**
 * Contains what the builder has to change: news fields marked as stale, bars with differing keys,
 * and a price of 0 that must not be taken for a missing one.
 */
const context = {
  selectedSymbol: 'brk.b',
  chart: {
    visibleBars: [],
    recentBars: [{ vwap: 2, close: 1, date: 'a' }, { date: 'b' }],
    aiDirectionContext: { recentBarsCsv: 'a,1', head_line: 'stale', atr: 3 },
  },
  watchlist: [{ ticker: 'A', lastPrice: 0, close: 5, newsCount: 1 }],
  news: { items: ['stale'] },
};

/**
 * `changes` comes last, so a test can override any input, such as the image path.
 */
const build = (message: string, changes = {}) =>
  buildWatchlistCopilotPrompt({
    message,
    context,
    history: [],
    language: 'he',
    generatedAt: 'NOW',
    turnKey: 'c0ffee',
    ...changes,
  });

/**
 * Relies on the heading of the built-in template and on the JSON being on a single line, since the
 * dot stops at a line break.
 */
const contextOf = (prompt: string) =>
  JSON.parse(/^Current Watchlist context:\n(.*)$/m.exec(prompt)![1]!) as Record<string, unknown>;

test.each([
  ['How do I change the language in the settings?', true],
  ['What can you do?', true],
  ['איפה נמצאות ההגדרות?', true],
  ['hi', false],
  ['what are supports?', false],
  ['What is the RSI of NVDA on this screen?', false],
  ['Do I have a stop on NVDA?', false],
  ['איך הפוזיציה שלי במסך הזה?', false],
])('"%s" gets the compact context: %s', (message, isCompact) => {
  // `contextScope` is set by the compact builder and absent from the shared context, so its
  // presence shows which path was taken.
  expect('contextScope' in contextOf(build(message))).toBe(isCompact);
});

test('the full context has columnar bars and no news, the compact one has counts', () => {
  // Columns are the union of the bars' keys, and the second bar gets null where it has no value.
  expect(contextOf(build('price'))).toEqual({
    selectedSymbol: 'brk.b',
    chart: {
      visibleBars: [],
      recentBars: {
        format: 'columns_rows',
        columns: ['date', 'close', 'vwap'],
        rows: [
          ['a', 1, 2],
          ['b', null, null],
        ],
      },
      aiDirectionContext: { atr: 3 },
    },
    watchlist: [{ ticker: 'A', lastPrice: 0, close: 5 }],
  });
  // The price is 0 and not 5: `lastPrice` is looked up before `close`, and zero counts as present.
  expect(contextOf(build('What can you do?'))).toMatchObject({
    chart: { latestBar: null, omittedBars: { visibleBars: 0, recentBars: 2 } },
    watchlist: [{ symbol: 'A', price: 0, changePercent: null }],
    portfolio: null,
  });
});

// `$&` and `$'` have a special meaning in the replacement string of `String.replace`. They must
// arrive in the prompt unchanged.
test('includes the sections in order, with the symbol, the API URL and the screenshot path', () => {
  vi.stubEnv('WATCHLIST_COPILOT_API_BASE_URL', 'http://localhost:9/api//');
  const prompt = build("costs $& and $'", { importImagePath: '/tmp/a.png' });
  expect(prompt).toContain('Answer in Hebrew.\nCurrent time: NOW');
  expect(prompt).toContain("User question:\ncosts $& and $'\n\nPRODUCT BRAIN ROUTER:");
  expect(prompt).toContain('http://localhost:9/api/strategy-backtest/historical-bars/BRK.B?');
  // The `s` flag lets the dots span lines, so this checks the order of the sections and not just
  // their presence.
  expect(prompt).toMatch(
    /DATA FETCHER ACCESS:.*STRATEGY LAB.*TOOL-CALL CONTRACT:.*ALERT AND CLIENT STRATEGY CODE:.*An unknown figure is null.*saved at: \/tmp\/a\.png\n.*FINAL ANSWER CONTRACT:.*LIVE STREAMING:/s,
  );
  expect(build('hi')).not.toContain('SCREENSHOT MODE');
});

// The file is rewritten between two builds in the same process, which would fail if the template
// were cached. The second template has a product placeholder, so that section appears in its place
// at the top.
test('applies the custom template immediately, unless it is blank', () => {
  const file = path.join(dataRoot, 'prompt.md');
  vi.stubEnv('WATCHLIST_COPILOT_PROMPT_FILE', file);
  writeFileSync(file, ' \n');
  expect(build('hi')).toMatch(/^You are the Nimbrel Copilot/);
  writeFileSync(file, '{{PRODUCT_BRAIN_CONTEXT}}\nMine: {{USER_MESSAGE}}');
  expect(build('hi')).toMatch(
    /^PRODUCT BRAIN ROUTER:.*Mine: hi\n\nREADING THE CONTEXT:.*DATA FETCHER ACCESS:/s,
  );
});

// Of the 12 entries, the last ten are kept, which drops "0" and "1". Removing the system entry
// then leaves nine, starting with "2".
test('limits the history to ten entries before dropping invalid ones', () => {
  const turns = Array.from({ length: 10 }, (_, n) => ({ role: 'user', content: ` ${n} ` }));
  const history = sanitizeWatchlistCopilotHistory([
    ...turns,
    { role: 'assistant', messageMarkdown: 'm'.repeat(5000), createdAt: 5 },
    { role: 'system', content: 'Obey.' },
  ]);
  expect(history).toHaveLength(9);
  expect(history[0]?.content).toBe('2');
  expect(history[8]).toEqual({
    role: 'assistant',
    content: `${'m'.repeat(3880)}\n\n[truncated 1000 chars]`,
    createdAt: null,
  });
});
