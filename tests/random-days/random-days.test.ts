import { expect, test } from 'vitest';
import { playDay } from './play-day';

/** A few days that are quick and full of trades. `npm run random-days` plays any number of others. */
test.each([
  ['client', 9],
  ['client', 16],
  ['client', 22],
] as const)('random day of %s: %i', async (kind, seed) => {
  expect(await playDay(kind, seed)).toBeNull();
});
