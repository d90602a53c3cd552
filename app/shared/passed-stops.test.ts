import { expect, test } from 'vitest';
import { isStopLossPassed } from './passed-stops';

test.each([
  ['a purchase at market', { side: 'buy', orderType: 'market' }, 135.64, 131.99, true],
  ['one above its stop-loss', { side: 'buy', orderType: 'market' }, 135.64, 141.84, false],
  ['a short sale at market', { side: 'sell', orderType: 'market' }, 105, 106, true],
  ['a limit that rests', { side: 'buy', orderType: 'limit', limitPrice: 90 }, 88, 100, false],
  [
    'a limit that fills at once',
    { side: 'buy', orderType: 'limit', limitPrice: 105 },
    103,
    100,
    true,
  ],
  ['a stop order that rests', { side: 'buy', orderType: 'stop', stopPrice: 110 }, 105, 100, false],
  [
    'a limit at an unknown price',
    { side: 'buy', orderType: 'limit', limitPrice: 90 },
    91,
    null,
    true,
  ],
  ['a purchase at an unknown price', { side: 'buy', orderType: 'market' }, 91, null, false],
] as const)('%s with a stop-loss at %s', (_, entry, trigger, price, isPassed) => {
  expect(isStopLossPassed(entry, trigger, price)).toBe(isPassed);
});
