/*
 * Checks pairs of earlier and current changes: reversals, losses of half, moves too small to
 * count, zero and null.
 */
import { expect, it } from 'vitest';
import { hasTurned } from './has-turned';

it.each([
  [8, -11, true],
  [8, 3.9, true],
  [8, 6, false],
  [1.2, 3, false],
  [-2, -3, false],
  [-2, 0.1, true],
  [0.2, -0.1, false],
  [0, 1, true],
  [8, null, false],
])('a change of %s%% that is now %s%%: %s', (before, now, turned) => {
  expect(hasTurned(before, now)).toBe(turned);
});
