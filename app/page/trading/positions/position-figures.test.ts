/*
 * Checks how a position's market value, unrealized result and daily result are derived from live
 * prices, previous closes and fills, or taken from the broker's own figures. Each table row
 * overrides parts of one base short position and of a default set of sources, then compares just
 * the fields it names. The clock is passed in, so the outcome doesn't depend on the day the tests
 * run.
 */
import { expect, it } from 'vitest';
import type { BrokerExecution, BrokerPosition, Instrument } from '../../../shared/broker-records';
import { computePositionFigures, type PositionFigures } from './position-figures';

/**
 * This is 10:00 in New York, where the trading day is decided; the default fill time below is
 * twenty minutes earlier.
 */
const now = Date.parse('2026-03-02T15:00:00Z');
const today = '2026-03-02T14:40:00Z';
/** The previous evening in New York, although the same day in UTC. */
const yesterday = '2026-03-02T00:30:00Z';

/**
 * The cast allows a partial record: these are the fields the calculation needs for a share. Symbol
 * and time can be overridden to test that foreign or older fills are left out.
 */
const fill = (
  action: 'BUY' | 'SELL',
  quantity: number,
  price: number,
  { symbol = 'AAPL', execTime = today } = {},
) => ({ symbol, action, quantity, price, execTime }) as BrokerExecution;

/**
 * The base figures agree with each other: 100 shares sold at 50 and now at 60 give (60 - 50) *
 * -100 = -1000, on 5000 invested. There is no dailyPnL, so a case without a computable daily
 * result expects null.
 */
const short: BrokerPosition = {
  symbol: 'AAPL',
  position: -100,
  marketPrice: 60,
  marketValue: -6000,
  averageCost: 50,
  unrealizedPnL: -1000,
  realizedPnL: 25,
  account: '',
  openTime: null,
};

const instrument = { name: 'AAPL260116C00200000', securityType: 'OPT' } as Instrument;

type Case = [
  name: string,
  position: Partial<BrokerPosition>,
  prices: Partial<Parameters<typeof computePositionFigures>[1]>,
  expected: Partial<PositionFigures>,
];

// Percentages use the largest sum invested during the day. For 900 of 1,000 shares bought today,
// the start is worth 100 * 100 = 10,000 and purchases add 99,000, so the gain of 1,000 is measured
// against 109,000. In the reversal, 100 shares were held at the start: -2,550 - 5,000 + 7,800 =
// 250, which is 5% of 5,000.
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
    'daily P&L from the previous close, not the broker’s',
    { dailyPnL: 7 },
    { livePrice: 49, previousClose: 50 },
    { daily: { amount: 100, percent: 2 } },
  ],
  [
    'daily P&L with 900 of 1,000 shares bought today',
    { position: 1000 },
    {
      livePrice: 110,
      previousClose: 100,
      fills: [fill('BUY', 900, 110), fill('BUY', 50, 99, { execTime: yesterday })],
    },
    { daily: { amount: 1000, percent: (1000 / 109_000) * 100 } },
  ],
  [
    'daily P&L of a position entered by hand from the previous close and the fills since',
    { position: 3, enteredAt: today },
    {
      livePrice: 110,
      previousClose: 100,
      fills: [fill('BUY', 10, 105), fill('BUY', 1, 108, { execTime: '2026-03-02T14:50:00Z' })],
    },
    { daily: { amount: 22, percent: (22 / 308) * 100 } },
  ],
  [
    'no daily P&L from a sale that was bought back at the price of the last close',
    { position: 100 },
    { livePrice: 420, previousClose: 400, fills: [fill('SELL', 100, 400), fill('BUY', 100, 420)] },
    { daily: { amount: 0, percent: 0 } },
  ],
  [
    'daily P&L from the fills alone for the rest of a position opened today',
    { position: 10 },
    {
      livePrice: 52,
      fills: [
        fill('SELL', 90, 55, { execTime: '2026-03-02T14:50:00Z' }),
        fill('BUY', 100, 50),
        fill('BUY', 9, 1, { symbol: 'F' }),
      ],
    },
    { daily: { amount: 470, percent: 9.4 } },
  ],
  [
    'daily P&L of a position reversed today',
    { position: -50 },
    { livePrice: 51, previousClose: 50, fills: [fill('SELL', 150, 52)] },
    { daily: { amount: 250, percent: 5 } },
  ],
  [
    'the broker’s daily P&L while the fills are unknown',
    { dailyPnL: -1000, dailyPnLPercent: -20 },
    { livePrice: 59, previousClose: 40, fills: null },
    { daily: { amount: -1000, percent: -20 } },
  ],
  [
    'an option contract’s figures from the broker’s',
    { instrument, position: 1, marketValue: 1250, unrealizedPnL: 250, dailyPnL: -50 },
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
  // An empty fills list means that nothing was traded, whereas null means unknown and leads to the
  // broker's daily figures. The case's values are spread last so that they win.
  const all = { livePrice: null, previousClose: null, fills: [], now, ...prices };
  expect(computePositionFigures({ ...short, ...position }, all)).toMatchObject(expected);
});
