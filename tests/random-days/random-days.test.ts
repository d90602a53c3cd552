import { expect, test } from 'vitest';
import { playDay } from './play-day';

/** Quick days that are full of trades. `npm run random-days` plays any number of others. */
const days = [
  ['client', 16],
  ['simulation', 6],
  ['alpaca', 9],
  ['ib', 4],
] as const;

/**
 * With Python strategies. One process runs all the lab's scripts, each with its own standard streams:
 * untried on Windows.
 */
const labDays = [
  ['simulation', 14],
  ['lab', 3],
  ['nights', 25],
] as const;

test.each([...days, ...(process.platform === 'win32' ? [] : labDays)])(
  'random day of %s: %i',
  async (kind, day) => {
    expect(await playDay(kind, day)).toBeNull();
  },
);
