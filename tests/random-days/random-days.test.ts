import { expect, test } from 'vitest';
import { playDay } from './play-day';

/** Quick days that are full of trades. `npm run random-days` plays any number of others. */
const days = [
  ['client', 7],
  ['simulation', 7],
  ['alpaca', 7],
  ['ib', 8],
  ['lab', 3],
] as const;

// One Python process runs all the lab's scripts, each with its own standard streams: untried on Windows.
test.each(
  days.filter(([kind]) => !['lab', 'signals'].includes(kind) || process.platform !== 'win32'),
)('random day of %s: %i', async (kind, day) => {
  expect(await playDay(kind, day)).toBeNull();
});
