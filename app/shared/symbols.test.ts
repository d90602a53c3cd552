import { expect, test } from 'vitest';
import { canonicalSymbol, isSameSymbol } from './symbols';

test.each([
  ['BRK-B', 'BRK.B'],
  [' brk.b ', 'BRK.B'],
  ['BTC-USD', 'BTC-USD'],
  ['BAC-PL', 'BAC-PL'],
  ['aapl', 'AAPL'],
])('the key of %j is %s', (symbol, key) => {
  expect(canonicalSymbol(symbol)).toBe(key);
});

test('the two spellings of a share class are one symbol, two classes are not', () => {
  expect(isSameSymbol('BRK-B', 'BRK.B')).toBe(true);
  expect(isSameSymbol('BRK-A', 'BRK.B')).toBe(false);
  expect(isSameSymbol('BTC-USD', 'BTC.USD')).toBe(false);
});
