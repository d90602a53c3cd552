import { expect, test } from 'vitest';
import {
  clipText,
  fillTemplate,
  readReasoningEffort,
  readTextList,
  readTicker,
  removeTerminalColors,
  requireAllProperties,
} from './agent-texts';

test('a long text is cut with a note of how much is too much', () => {
  const clipped = clipText('x'.repeat(5000), 4000);
  expect(clipped).toBe(`${'x'.repeat(3880)}\n\n[truncated 1000 chars]`);
  expect(clipped.length).toBeLessThanOrEqual(4000);
  expect(clipText('x'.repeat(4000), 4000)).toHaveLength(4000);
});

test('a template takes values literally, one after the other', () => {
  const values = [
    ['{A}', '{B}'],
    ['{B}', '$& cost'],
  ] as const;
  expect(fillTemplate('{A} and {B}', values)).toBe('$& cost and $& cost');
  expect(fillTemplate('{A}.', [['{A}', null]])).toBe('.');
});

test('what a tool answers is read as text, list, ticker and effort', () => {
  expect(removeTerminalColors('\u001b[1;32mdone\u001b[0m [2m')).toBe('done [2m');
  expect(readTextList([' a ', '', null, 7, 'b'], 2)).toEqual(['a', '7']);
  expect(readTextList('a', 2)).toEqual([]);
  expect(readTicker(' brk.b ')).toBe('BRK.B');
  expect(readTicker('', 'soxl')).toBe('SOXL');
  expect(readTicker('ABCDEFGHIJKLMNOPQRST')).toHaveLength(15);
  expect([' XHigh', 'low" x="y', undefined].map(readReasoningEffort)).toEqual(['xhigh', '', '']);
});

test('every object of a schema requires all of its properties, also below lists and choices', () => {
  const schema = {
    properties: {
      rows: { type: 'array', items: { type: ['object', 'null'], properties: { a: {}, b: {} } } },
      either: {
        anyOf: [{ type: 'object', properties: { c: {} }, required: [] }, { type: 'null' }],
      },
      // A list isn't made to require anything, whatever it carries.
      odd: { type: 'array', properties: { d: {} } },
    },
  };
  const before = JSON.stringify(schema);
  expect(requireAllProperties(schema)).toEqual({
    required: ['rows', 'either', 'odd'],
    properties: {
      rows: {
        type: 'array',
        items: { type: ['object', 'null'], properties: { a: {}, b: {} }, required: ['a', 'b'] },
      },
      either: {
        anyOf: [{ type: 'object', properties: { c: {} }, required: ['c'] }, { type: 'null' }],
      },
      odd: { type: 'array', properties: { d: {} } },
    },
  });
  expect(JSON.stringify(schema)).toBe(before);
});
