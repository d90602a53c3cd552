import { expect, it } from 'vitest';
import { sanitizeAlertConditions } from './alert-conditions';

it('keeps the first conditions on the market, in their order', () => {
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
])('knows a condition on the selection in Hebrew: %s', (condition, kept) => {
  expect(sanitizeAlertConditions([condition], 12)).toEqual(kept ? [condition] : []);
});
