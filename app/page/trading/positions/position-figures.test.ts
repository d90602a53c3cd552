import { expect, it } from 'vitest';
import type { BrokerPosition } from '../../../shared/broker-records';
import { computePositionFigures, type PositionFigures } from './position-figures';

const now = Date.parse('2026-03-02T15:00:00Z');
/** The previous evening in New York, although the same day in UTC. */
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
  prices: { livePrice?: number; previousClose?: number; usesBrokerDaily?: boolean },
  expected: Partial<PositionFigures>,
];

it.each<Case>([
  [
    'unrealized P&L from the live price rather than the broker’s',
    {},
    { livePrice: 49 },
    { marketValue: -4900, unrealized: { amount: 100, percent: 2 } },
  ],
  [
    'the broker’s figures when there is no price',
    { marketPrice: null, unrealizedPnL: -50 },
    {},
    { marketValue: -6000, unrealized: { amount: -50, percent: -1 } },
  ],
  [
    'an older position’s daily P&L from the previous close, not the broker’s',
    { dailyPnL: 7 },
    { livePrice: 49, previousClose: 50 },
    { daily: { amount: 100, percent: 2 } },
  ],
  [
    'daily P&L from the previous close when the open time is unknown',
    { openTime: null },
    { livePrice: 49, previousClose: 50 },
    { daily: { amount: 100, percent: 2 } },
  ],
  [
    'the broker’s daily P&L for a position opened today, updated to the live price',
    { openTime: today, dailyPnL: -1000, dailyPnLPercent: -20 },
    { livePrice: 59, previousClose: 40 },
    { daily: { amount: -900, percent: -18 }, unrealized: { amount: -900, percent: -18 } },
  ],
  [
    'the broker’s daily P&L when it covers shares added today',
    { dailyPnL: -1000, dailyPnLPercent: -20 },
    { livePrice: 59, previousClose: 40, usesBrokerDaily: true },
    { daily: { amount: -900, percent: -18 } },
  ],
  [
    'daily P&L since the opening when the broker reports none',
    { openTime: today },
    { livePrice: 49, previousClose: 40 },
    { daily: { amount: 125, percent: 2.5 } },
  ],
  [
    'an option contract’s figures from the broker’s',
    { assetClass: 'us_option', position: 1, marketValue: 1250, unrealizedPnL: 250, dailyPnL: -50 },
    { livePrice: 12.5, previousClose: 13 },
    {
      marketValue: 1250,
      unrealized: { amount: 250, percent: 25 },
      daily: { amount: -50, percent: (-50 / 1300) * 100 },
    },
  ],
  [
    'no daily P&L without a previous close',
    {},
    { livePrice: 49 },
    { daily: { amount: null, percent: null } },
  ],
])('derives %s', (_name, position, prices, expected) => {
  const all = { livePrice: null, previousClose: null, now, ...prices };
  expect(computePositionFigures({ ...short, ...position }, all)).toMatchObject(expected);
});
