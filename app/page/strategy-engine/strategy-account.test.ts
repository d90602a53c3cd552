/*
 * Checks that `labelAccount` adds the mode only for the broker `ib`, so that a label which already
 * names its mode doesn't get it twice.
 */
import { expect, test } from 'vitest';
import { labelAccount } from './strategy-account';

test.each([
  ['ib', 'Interactive Brokers', 'paper', 'Interactive Brokers (Paper)'],
  ['ib', 'Interactive Brokers', 'live', 'Interactive Brokers (Live)'],
  ['alpaca', 'Alpaca Live', 'live', 'Alpaca Live'],
  ['simulation', 'Simulation Demo', 'simulation', 'Simulation Demo'],
] as const)(
  'the account of %s named %s in %s mode is %s',
  (broker, brokerLabel, tradingMode, name) => {
    expect(labelAccount({ broker, brokerLabel, tradingMode })).toBe(name);
  },
);
