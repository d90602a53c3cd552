import { expect, test } from 'vitest';
import { playDay } from './play-day';

/** Quick days that are full of trades. `npm run random-days` plays any number of others. */
const days = [
  ['client', 11],
  // Somebody follows the notice on a stop-loss that the price has jumped over.
  ['simulation', 740009],
  ['alpaca', 11],
  ['ib', 11],
] as const;

/**
 * With Python strategies. One process runs all the lab's scripts, each with its own standard streams:
 * untried on Windows.
 */
const labDays = [
  ['simulation', 12],
  ['lab', 3],
  // Somebody looks at another account, right after the strategies have decided.
  ['nights', 72000290],
] as const;

test.each([...days, ...(process.platform === 'win32' ? [] : labDays)])(
  'random day of %s: %i',
  async (kind, day) => {
    expect(await playDay(kind, day, { isShortened: false })).toBeNull();
  },
  // Each only computes: a few seconds, or minutes beside many other programs.
  600_000,
);
