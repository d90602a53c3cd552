import { expect, test } from 'vitest';
import type { AccountSnapshot } from '../shared/broker-records';
import { forgetZeroCosts } from './unknown-costs';

const transferred = { symbol: 'MSFT', position: 150, averageCost: 0, unrealizedPnL: 75_000 };
const bought = { symbol: 'AAPL', position: 20, averageCost: 100, unrealizedPnL: 500 };

test.each([
  // A dollar is worth 0.9 of the account's currency.
  ['EUR', 0.9, 67_950, 450],
  ['USD', undefined, 75_500, 500],
])('transferred shares have no cost and no gain in %s', (baseCurrency, dollarRate, total, left) => {
  const positions = [transferred, bought] as AccountSnapshot['positions'];
  const account = { success: true, baseCurrency, dollarRate, positions, unrealizedPnL: total };
  expect(forgetZeroCosts(account as AccountSnapshot)).toMatchObject({
    unrealizedPnL: left,
    positions: [{ position: 150, averageCost: null, unrealizedPnL: null }, bought],
  });
});
