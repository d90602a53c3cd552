import { expect, it } from 'vitest';
import type { BrokerPosition } from '../../../shared/broker-records';
import { computePositionFigures, type PositionFigures } from './position-figures';

const now = Date.parse('2026-03-02T15:00:00Z');
/** Late on the evening before in New York, though the same day in UTC. */
const yesterday = '2026-03-02T03:00:00Z';
const today = '2026-03-02T14:40:00Z';

const short: BrokerPosition = {
  symbol: 'AAPL',
  position: -100,
  marketPrice: 60,
  marketValue: -6000,
  averageCost: 50,
  unrealizedPnL: -1000,
  realizedPnL: 25,
  account: '',
  openTime: yesterday,
};

type Case = [
  name: string,
  position: Partial<BrokerPosition>,
  circumstances: { livePrice?: number; previousClose?: number; usesBrokerDaily?: boolean },
  expected: Partial<PositionFigures>,
];

it.each<Case>([
  [
    'the live price before the broker’s',
    {},
    { livePrice: 49 },
    { marketValue: -4900, unrealized: { amount: 100, percent: 2 } },
  ],
  [
    'the broker’s own figures without any price',
    { marketPrice: null, unrealizedPnL: -50 },
    {},
    { marketValue: -6000, unrealized: { amount: -50, percent: -1 } },
  ],
  [
    'the day since the previous close for an older position, whatever the broker says',
    { dailyPnL: 7 },
    { livePrice: 49, previousClose: 50 },
    { daily: { amount: 100, percent: 2 } },
  ],
  [
    'the same when nobody knows since when it is open',
    { openTime: null },
    { livePrice: 49, previousClose: 50 },
    { daily: { amount: 100, percent: 2 } },
  ],
  [
    'the broker’s day for a position of today, up to the live price',
    { openTime: today, dailyPnL: -1000, dailyPnLPercent: -20 },
    { livePrice: 59, previousClose: 40 },
    { daily: { amount: -900, percent: -18 }, unrealized: { amount: -900, percent: -18 } },
  ],
  [
    'the day of a broker that counts added shares from their own price',
    { dailyPnL: -1000, dailyPnLPercent: -20 },
    { livePrice: 59, previousClose: 40, usesBrokerDaily: true },
    { daily: { amount: -900, percent: -18 } },
  ],
  [
    'all since it was opened where the broker tells no day',
    { openTime: today },
    { livePrice: 49, previousClose: 40 },
    { daily: { amount: 125, percent: 2.5 } },
  ],
  [
    'the broker’s own figures of an option contract',
    { assetClass: 'us_option', position: 1, marketValue: 1250, unrealizedPnL: 250, dailyPnL: -50 },
    { livePrice: 12.5, previousClose: 13 },
    {
      marketValue: 1250,
      unrealized: { amount: 250, percent: 25 },
      daily: { amount: -50, percent: (-50 / 1300) * 100 },
    },
  ],
  ['no day without a close', {}, { livePrice: 49 }, { daily: { amount: null, percent: null } }],
])('shows %s', (_name, position, circumstances, expected) => {
  const all = { livePrice: null, previousClose: null, now, ...circumstances };
  expect(computePositionFigures({ ...short, ...position }, all)).toMatchObject(expected);
});
