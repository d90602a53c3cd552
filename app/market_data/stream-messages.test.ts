/*
 * Checks how one line of a live feed becomes a message, null or a `SyntaxError`.
 */
import { expect, test } from 'vitest';
import { parseStreamMessage } from './stream-messages';

test('parses NaN and Infinity as null', () => {
  const line = '{"type":"tick","symbol":"AAPL","bid":NaN,"ask": -Infinity,"price":1}';
  const message = { type: 'tick', symbol: 'AAPL', bid: null, ask: null, price: 1 };
  expect(parseStreamMessage(line)).toEqual(message);
});

test('returns null for unknown messages and throws for invalid JSON', () => {
  expect(['1', 'null', '[]', '{"type":"hello"}'].map(parseStreamMessage)).toEqual(
    Array(4).fill(null),
  );
  expect(() => parseStreamMessage('Traceback')).toThrow(SyntaxError);
  // The replacement needs a colon before NaN, so one inside an array stays and `JSON.parse`
  // rejects it.
  expect(() => parseStreamMessage('[NaN]')).toThrow(SyntaxError);
});
