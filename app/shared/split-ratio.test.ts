/*
 * Checks `findPositionSplit` against splits, a stock dividend, purchases and a sale, given as a
 * position's quantity and average cost before and after.
 */
import { expect, test } from 'vitest';
import { findPositionSplit } from './split-ratio';

// A factor of 1 means no split. In the first case 90 / 60 gives 1.5, and 5 × 1.5 = 7.5 leaves half
// a share paid out.
test.each<[string, [number, number], [number, number], number]>([
  ['3:2, with half a share paid out', [5, 90], [7, 60], 1.5],
  ['3:2 of parts of shares', [0.5, 90], [0.75, 60], 1.5],
  ['1:10 of a short position', [-105, 2], [-10, 20], 0.1],
  ['1:10, rounded up', [105, 2], [11, 20], 0.1],
  ['a second share at half the price', [1, 100], [2, 75], 1],
  ['more coins at half the price', [0.5, 100], [0.75, 250 / 3], 1],
  ['more coins at a higher price', [0.5, 100], [0.75, 120], 1],
  ['a stock dividend of 5 %', [20, 105], [21, 100], 1.05],
  ['30 shares that come to 25 for nothing', [25, 110], [55, 50], 1],
  ['a sale', [10, 100], [5, 100], 1],
])('%s', (_, [quantity, averageCost], [nextQuantity, nextCost], factor) => {
  const after = { quantity: nextQuantity, averageCost: nextCost };
  expect(findPositionSplit({ quantity, averageCost }, after)).toBeCloseTo(factor);
});
