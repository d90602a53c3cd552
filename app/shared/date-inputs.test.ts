import { expect, test } from 'vitest';
import { normalizeDateInput } from './date-inputs';

test.each([
  ['2024-03-01', '2024-03-01'],
  ['2024/03/01', '2024-03-01'],
  [' 20240301 ', '2024-03-01'],
  [20240301, '2024-03-01'],
  ['on 2024-03/01T10:00', '2024-03-01'],
  ['2024-02-31', '2024-02-31'],
  [' all ', 'ALL'],
  ['202403011', null],
  ['soon', null],
  ['', null],
  [undefined, null],
])('normalizeDateInput(%j) returns %j', (input, date) => {
  expect(normalizeDateInput(input)).toBe(date);
});
