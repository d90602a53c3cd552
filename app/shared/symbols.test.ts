import { expect, test } from 'vitest';
import { canonicalSymbol, isSameSymbol } from './symbols';

test.each([
  ['BRK-B', 'BRK.B'],
  [' brk.b ', 'BRK.B'],
  ['BTC-USD', 'BTC-USD'],
  ['BAC-PL', 'BAC-PL'],
  ['aapl', 'AAPL'],
])('the canonical form of %j is %s', (symbol, key) => {
  expect(canonicalSymbol(symbol)).toBe(key);
});

test('BRK-B and BRK.B are the same symbol, but BRK-A is another one', () => {
  expect(isSameSymbol('BRK-B', 'BRK.B')).toBe(true);
  expect(isSameSymbol('BRK-A', 'BRK.B')).toBe(false);
  expect(isSameSymbol('BTC-USD', 'BTC.USD')).toBe(false);
});
