/** When a strategy's rule acts: in people's JavaScript, with the names that `writeRules` declares. */
import fc from 'fast-check';
import { percents, weighted } from '../variants';
import type { Direction } from '.';

const change = percents(-0.3, 0.3).map((percent) => 1 + percent / 100);

const level = fc
  .tuple(fc.constantFrom('>', '<'), change)
  .map(([sign, factor]) => `price ${sign} startPrice * ${factor}`);

export const entryCondition = weighted(
  [8, level],
  [2, change.map((factor) => `other.price > otherStartPrice * ${factor}`)],
  // It hardly ever has, but a split makes it seem so wherever old and new prices mix.
  [1, fc.constant('closes.some((close) => price < close * 0.6 || price > close * 1.6)')],
);

export const exitCondition = weighted(
  [8, level],
  [12, percents(0.1, 0.5).map((percent) => `gain >= ${percent}`)],
  [4, percents(0.2, 1).map((percent) => `price < high * ${1 - percent / 100}`)],
);

/** Where a strategy moves the stop-loss of its own shares: a price, or what is false for none. */
export const stopRules = {
  'what they have cost, after a gain': () => 'gain >= 0.2 && own.averageCost',
  "yesterday's low": (direction: Direction) =>
    `days.at(-1)?.${direction === 'long' ? 'low' : 'high'}`,
  'behind each minute': (direction: Direction) =>
    direction === 'long'
      ? 'Math.max(sdk.state.get("stop") ?? 0, price * 0.996)'
      : 'Math.min(sdk.state.get("stop") ?? Infinity, price * 1.004)',
};
