import { expect, it } from 'vitest';
import { sanitizeAlertConditions } from './alert-conditions';

it('keeps the first valid conditions in order, and drops those about the selected symbol', () => {
  const onMarket = Array.from({ length: 14 }, (_, index) => `Close above ${100 + index}`);
  const conditions = ['  ', null, 'Price of the Selected Symbol crosses VWAP', ...onMarket];
  expect(sanitizeAlertConditions(conditions, 12)).toEqual(onMarket.slice(0, 12));
  expect(sanitizeAlertConditions('Close above 100', 12)).toEqual([]);
});

it.each([
  ['הסימול AAPL נבחר במסך', false],
  ['במסך מופיע הסימול', false],
  ['הסימול חייב לסגור מעל המחיר שנקבע ורק אז נבחר', true],
  ['סגירה מעל 200', true],
])('recognizes Hebrew conditions about the selected symbol: %s', (condition, kept) => {
  expect(sanitizeAlertConditions([condition], 12)).toEqual(kept ? [condition] : []);
});
