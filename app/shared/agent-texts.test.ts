import { expect, test } from 'vitest';
import {
  clipText,
  fillTemplate,
  readReasoningEffort,
  readTextList,
  removeTerminalColors,
  requireAllProperties,
} from './agent-texts';

test('clipText truncates long text and appends the number of characters removed', () => {
  const clipped = clipText('x'.repeat(5000), 4000);
  expect(clipped).toBe(`${'x'.repeat(3880)}\n\n[truncated 1000 chars]`);
  expect(clipped.length).toBeLessThanOrEqual(4000);
  expect(clipText('x'.repeat(4000), 4000)).toHaveLength(4000);
});

test('fillTemplate replaces placeholders in order and inserts values literally', () => {
  const values = [
    ['{A}', '{B}'],
    ['{B}', '$& cost'],
  ] as const;
  expect(fillTemplate('{A} and {B}', values)).toBe('$& cost and $& cost');
  expect(fillTemplate('{A}.', [['{A}', null]])).toBe('.');
});

test('cleans up tool output and parses text lists and reasoning efforts', () => {
  expect(removeTerminalColors('\u001b[1;32mdone\u001b[0m [2m')).toBe('done [2m');
  expect(readTextList([' a ', '', null, 7, 'b'], 2)).toEqual(['a', '7']);
  expect(readTextList('a', 2)).toEqual([]);
  expect([' XHigh', 'low" x="y', undefined].map(readReasoningEffort)).toEqual(['xhigh', '', '']);
});

test('requireAllProperties covers objects nested in arrays and anyOf', () => {
  const schema = {
    properties: {
      rows: { type: 'array', items: { type: ['object', 'null'], properties: { a: {}, b: {} } } },
      either: {
        anyOf: [{ type: 'object', properties: { c: {} }, required: [] }, { type: 'null' }],
      },
      // An array schema gets no `required`, even if it has properties.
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
