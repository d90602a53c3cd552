import { expect, it } from 'vitest';
import { makeMatch } from '../fixtures/make-match';
import { positionOf } from './position';

it.each([
  ['the account’s', 50, 20, 50],
  ['also if it has bought none of it', 50, 0, 50],
  ['its own, if others have sold as many short', 0, 20, 20],
  ['its own, if others have sold more short', -30, 20, 20],
  ['its own short one, of which others have covered a part', -10, -30, -30],
])('a strategy can close %s', (_, position, ownShares, expected) => {
  expect(positionOf(makeMatch({ position, ownShares }).context)).toBe(expected);
});
