/*
 * Checks how an agent's untrusted-shaped JSON becomes a structured result, without running an
 * agent. Each case passes partial answers through `createStructuredResult`, and so covers the
 * parsing of tool calls and drafts as well as the choice of the intent.
 */
import { expect, test } from 'vitest';
import { createStructuredResult } from './turn-result';

const read = (answer: Record<string, unknown>) =>
  createStructuredResult({ assistantMessage: 'Done', ...answer }, { model: '', streamed: false });

test('keeps at most eight calls of known tools', () => {
  const call = { name: ' set_simulation_cash ', arguments: { cashBalance: 1 } };
  // The first two are dropped, as names are case-sensitive. The third is kept, with its id trimmed
  // and its list of arguments replaced by an empty record.
  const odd = [null, { name: 'Render_Chart' }, { id: ' 7 ', name: 'render_chart', arguments: [1] }];
  // Of 12 entries, 10 are valid, and the limit leaves 8.
  const { toolCalls } = read({ toolCalls: [...odd, ...Array<object>(9).fill(call)] });
  expect(toolCalls).toHaveLength(8);
  // The derived id counts dropped entries too: the fourth entry is `tool_4`, although it is the
  // second result.
  expect(toolCalls.slice(0, 2)).toEqual([
    { id: '7', name: 'render_chart', arguments: {} },
    {
      id: 'tool_4_set_simulation_cash',
      name: 'set_simulation_cash',
      arguments: { cashBalance: 1 },
    },
  ]);
  // A single call outside a list isn't accepted.
  expect(read({ toolCalls: call }).toolCalls).toEqual([]);
});

test('portfolio drafts contain only valid values, and null for missing numbers', () => {
  const positions = [
    { symbol: ' brk/b ', quantity: ' 100 ', averageCost: null, price: 12.5, warnings: ['a', ''] },
    { symbol: 'MSFT', quantity: ' ', averageCost: 'high' },
    'NVDA',
    ...Array<object>(300).fill({}),
  ];
  // The cash draft is a list, not a record, so it becomes null.
  const result = read({
    portfolioImportDraft: { positions, cashBalance: '', readyToConfirm: 'true' },
    portfolioRemoveDraft: { symbols: ['brk.b ', 'BRK.B', '$', 'btc/usd'], readyToConfirm: true },
    portfolioCashDraft: [5],
    alertDraft: { code: 'x' },
  });
  const nothing = { quantity: null, averageCost: null, warnings: [] };
  // 303 rows are cut to the limit.
  expect(result.portfolioImportDraft?.positions).toHaveLength(250);
  expect(result.portfolioImportDraft?.positions.slice(0, 3)).toEqual([
    { symbol: 'BRK-B', quantity: 100, averageCost: 12.5, warnings: ['a'] },
    { symbol: 'MSFT', ...nothing },
    { symbol: null, ...nothing },
  ]);
  expect(result).toMatchObject({
    portfolioImportDraft: { cashBalance: null, warnings: [], readyToConfirm: false },
    portfolioRemoveDraft: { symbols: ['BRK.B', 'BTC-USD'], readyToConfirm: true },
    portfolioCashDraft: null,
    alertDraft: { code: 'x' },
  });
});

// Covers a stated intent that beats a draft, an unknown one, an empty import draft that is passed
// over, and a balance of 0.
test.each([
  [{ portfolioIntent: ' Cancel ', portfolioCashDraft: { cashBalance: 5 } }, 'cancel'],
  [{ portfolioIntent: 'buy', portfolioImportDraft: { positions: [{}] } }, 'import_positions'],
  [{ portfolioImportDraft: {}, portfolioRemoveDraft: { symbols: ['A'] } }, 'remove_positions'],
  [{ portfolioCashDraft: { cashBalance: 0 } }, 'set_cash'],
  [{ portfolioCashDraft: {} }, 'question'],
])('%j has the intent %s', (answer, intent) => {
  expect(read(answer).portfolioIntent).toBe(intent);
});
