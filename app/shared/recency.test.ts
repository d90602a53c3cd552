import { expect, test } from 'vitest';
import { isRecent } from './recency';

test.each([
  [1000, true],
  [901, true],
  [900, false],
  // The clock was set back since.
  [1001, false],
])('at 1000, a time of %i is less than 100 ms ago: %s', (time, expected) => {
  expect(isRecent(time, 100, 1000)).toBe(expected);
});
