import { expect, test } from 'vitest';
import type { BrokerOrder } from '../../shared/broker-records';
import type { StrategySignal } from '../../shared/python-strategy-signals';
import { describePlan } from '../../shared/exit-plans/fixtures/orders';
import { planSignalExit } from './plan-signal-exit';

const orb = { strategyId: 'orb', side: 'buy' };
const out = { ...orb, id: 'out', kind: 'exit' };
const signals = [
  { ...orb, id: 'earlier', kind: 'exit' },
  { ...orb, id: 'in', kind: 'entry' },
  { ...orb, id: 'theirs', kind: 'entry', strategyId: 'other' },
] as StrategySignal[];

const order = (orderId: string, orderRef: string, fields: Partial<BrokerOrder> = {}) =>
  ({
    orderId,
    orderRef,
    symbol: 'BRK.B',
    status: 'Submitted',
    action: 'SELL',
    orderType: 'LMT',
    parentId: null,
    filled: 0,
    remaining: 10,
    ...fields,
  }) as BrokerOrder;
const ibBracket = ['TP', 'SL'].map((leg) => order(leg, `PYSTRAT-in-${leg}`, { parentId: 'entry' }));
const alpacaBracket = ['TP', 'SL'].map((leg) => order(leg, 'PYSTRAT-in', { parentId: 'entry' }));
const foreign = [order('manual', 'MANUAL-1'), order('other', 'PYSTRAT-theirs-SL')];
/** An unfilled entry, whose stop is inactive until it fills. */
const foreignEntry = [
  order('limit', 'PYSTRAT-theirs', { action: 'BUY', role: 'parent' }),
  order('held', 'PYSTRAT-theirs-SL', { parentId: 'limit' }),
];
const earlierExit = (remaining: number) => order('exit', 'PYSTRAT-earlier', { remaining });
const earlierMarketExit = { ...earlierExit(4), orderType: 'MKT' };
const saleInPlace = (remaining: number) =>
  order('sale', 'MANUAL-2', {
    orderType: 'MKT',
    remaining,
    replaced: [{ orderRef: 'PYSTRAT-in-SL', shares: 10 }],
  });
const marketExit = order('market', 'strategy:a', { orderType: 'MKT', remaining: 4 });

interface Situation {
  position: number;
  open?: BrokerOrder[];
  /** The strategy's shares, now and when the signal was raised. */
  own?: number;
  /** Those that the ledger still counts. */
  booked?: number;
  /** Another strategy's. */
  short?: number;
  signalled?: number;
  wanted?: number;
  isLimit?: boolean;
}

test.each<[string, Situation, string]>([
  ['is limited to the position', { position: 4, own: 4 }, '4'],
  ['leaves the user’s own shares', { position: 60, own: 4 }, '4'],
  [
    'waits for the fills of a position that is gone',
    { position: 0, own: 0, booked: 4 },
    'NO_POSITION_LEFT',
  ],
  ['closes nothing once the take-profit has filled', { position: 60, own: 0 }, 'NO_POSITION_LEFT'],
  [
    'sells nothing of others, whatever is asked',
    { position: 60, own: 0, wanted: 15 },
    'NO_POSITION_LEFT',
  ],
  ['sells more if the user asks for it', { position: 60, own: 4, wanted: 15 }, '9'],
  [
    'of all shares replaces the exits of the user and of other strategies',
    { position: 10, open: [...foreign, ...foreignEntry] },
    '10 instead of manual other',
  ],
  [
    'for which the user wants more reduces the exits of others',
    { position: 20, open: [...ibBracket, foreign[1]!], wanted: 15 },
    '15 instead of TP SL, other for 5',
  ],
  [
    'beside an earlier one reduces the bracket to the rest',
    { position: 10, open: [earlierMarketExit, ...ibBracket], wanted: 2 },
    '2, TP for 4, SL for 4',
  ],
  [
    'keeps no bracket for shares that are sold already',
    { position: 10, own: 4, open: [{ ...foreign[0]!, remaining: 6 }, ...ibBracket] },
    '4 instead of TP SL',
  ],
  [
    'closes shares that the user’s short position offsets',
    { position: -290, open: [...foreign, ...ibBracket] },
    '10 instead of TP SL',
  ],
  [
    'keeps the stop-loss of shares that another strategy’s short position hides',
    { position: 10, open: [foreign[0]!, ...ibBracket], short: 10 },
    '10 instead of TP SL',
  ],
  [
    'cancels only its own bracket',
    { position: 60, open: [...foreign, ...ibBracket] },
    '10 instead of TP SL',
  ],
  [
    'of all its shares also ends the rest of its entry',
    {
      position: 60,
      open: [order('entry', 'PYSTRAT-in', { action: 'BUY', filled: 10, remaining: 5 })],
    },
    '10 instead of entry',
  ],
  [
    'finds a bracket whose legs have the reference of their entry',
    { position: 7, own: 7, open: alpacaBracket },
    '7 instead of TP SL',
  ],
  [
    'waits for an earlier exit order',
    { position: 60, open: [earlierExit(10), ...ibBracket] },
    'ALREADY_EXITING',
  ],
  [
    'waits for a sale by hand in place of its stop-loss',
    { position: 60, open: [saleInPlace(10)] },
    'ALREADY_EXITING',
  ],
  [
    'keeps no bracket for what such a sale has left',
    {
      position: 60,
      open: [saleInPlace(4), ...ibBracket.map((leg) => ({ ...leg, remaining: 6 }))],
      wanted: 6,
    },
    '6 instead of TP SL',
  ],
  ['sells what an earlier exit leaves', { position: 10, open: [earlierExit(4)], wanted: 6 }, '6'],
  [
    'sells nothing twice while the fills of an earlier one are still to come',
    { position: 6, own: 6, booked: 10, open: [earlierExit(6)], wanted: 4 },
    'ALREADY_EXITING',
  ],
  ['leaves what another exit is selling', { position: 10, open: [marketExit] }, '6'],
  [
    'of a part reduces the bracket',
    { position: 60, open: ibBracket, wanted: 9 },
    '9, TP for 1, SL for 1',
  ],
  [
    'of fewer shares than its entry has bought reduces the bracket',
    { position: 15, open: ibBracket, signalled: 4 },
    '4, TP for 6, SL for 6',
  ],
  [
    'leaves no more protected than is held',
    { position: 5, open: ibBracket, signalled: 4 },
    '4, TP for 1, SL for 1',
  ],
  [
    'that may not fill keeps the bracket',
    { position: 10, open: ibBracket, isLimit: true },
    'EXITS_IN_THE_WAY',
  ],
])('an exit %s', (_, situation, expected) => {
  const { position, open = [], signalled = 10, own = signalled, booked = own } = situation;
  const { wanted = signalled, isLimit = false, short = 0 } = situation;
  const userShares = position - own + short;
  const strategyShares = [own, -short].map((shares) => ({
    strategyId: 'a',
    symbol: 'BRK.B',
    shares,
    userShares,
  }));
  const holdings = { positions: [{ symbol: 'BRK.B', position }], openOrders: open, strategyShares };
  const prices = { limitPrice: null, stopPrice: null };
  const terms = { symbol: 'BRK-B', side: 'sell', orderType: 'market', ...prices } as const;
  const signal = { ...out, quantity: signalled } as StrategySignal;
  const rules = { mayReplace: !isLimit, reservesShares: false, isByHand: false };
  const exit = { ...terms, ...rules, quantity: wanted };
  const plan = () => planSignalExit(exit, holdings, { signal, signals, ownShares: booked });
  expect(describePlan(plan)).toBe(expected);
});
