import { expect, test } from 'vitest';
import { areRevisions } from './strategy-names';

const named = (name: string, symbol = 'AAPL') => ({ name, symbol });

test('a number belongs to the name unless there is a strategy without it', () => {
  const [short, long, plain] = ['RSI (2)', 'RSI (14)', 'rsi'].map((name) => named(name));
  expect(areRevisions(short!, long!, [short!, long!])).toBe(false);
  expect(areRevisions(short!, long!, [short!, long!, plain!])).toBe(true);
  expect(areRevisions(short!, plain!, [short!, plain!])).toBe(true);
  expect(areRevisions(short!, named('RSI', 'MSFT'), [short!, named('RSI', 'MSFT')])).toBe(false);
});
