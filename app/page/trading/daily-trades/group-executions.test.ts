/*
 * Checks how fills become orders, how orders become the day's totals and how references become
 * tags. The cases build on fill(), whose defaults describe an opening order: its result of -1 is
 * exactly its commission.
 */
import { expect, it } from 'vitest';
import type { BrokerExecution } from '../../../shared/broker-records';
import { groupExecutions, sumUpDay, tagOf } from './group-executions';

/**
 * Its currency makes isInDollars false, which keeps the order out of the totals.
 */
const toronto = {
  name: 'AAPL',
  securityType: 'STK',
  exchange: 'NEOE',
  currency: 'CAD',
  multiplier: 1,
};

/**
 * Counts across all cases, so that each fill gets its own execId.
 */
let fills = 0;
function fill(fields: Partial<BrokerExecution>): BrokerExecution {
  fills += 1;
  return {
    execId: String(fills),
    orderId: 7,
    symbol: 'AAPL',
    action: 'BUY',
    quantity: 100,
    price: 10,
    avgPrice: 10,
    cumQty: 100,
    execTime: '2026-03-02T15:00:00Z',
    commission: 1,
    realizedPnL: -1,
    orderRef: null,
    ...fields,
  };
}

it('groups fills by order and side, sorted by the time of the last fill', () => {
  // Three of the fills share order 7, but the sale forms a group of its own. The one with the
  // unreadable time gets null and sorts first, as if its time were 0.
  const groups = groupExecutions([
    fill({ execTime: '2026-03-02T15:00:05Z' }),
    fill({ quantity: 200, price: 11, execTime: '2026-03-02T15:00:09Z', orderRef: 'BRACKET_SL' }),
    fill({ action: 'SELL', execTime: '2026-03-02T15:00:07Z' }),
    fill({ orderId: 8, execTime: 'soon' }),
  ]);
  expect(groups).toMatchObject([
    { rowKey: '8:AAPL:BUY', time: null },
    { rowKey: '7:AAPL:SELL' },
    { quantity: 300, fillCount: 2, commission: 2, orderRef: 'BRACKET_SL' },
  ]);
  // (100 × 10 + 200 × 11) / 300, weighted by quantity.
  expect(groups[2]?.avgPrice).toBeCloseTo(10.6667, 4);
  expect(groups[2]?.time).toBe(Date.parse('2026-03-02T15:00:09Z'));
});

// In the second case, order 1 gets back to about 0 once its commission is added, so it counts as
// opening despite the floating-point remainder, and order 2 has no result. That leaves 30, 25 and
// -5: two wins of three, 50 in total, and 49.7 with the -0.3 of order 1.
it.each([
  ['no trades', [], { closingCount: 0, winRate: 0, commission: 0, realizedPnL: 0, netPnL: 0 }],
  [
    'wins, a loss and opening commissions',
    [
      fill({ orderId: 1, commission: 0.1 + 0.2, realizedPnL: -0.3 }),
      fill({ orderId: 2, realizedPnL: 0 }),
      fill({ orderId: 3, realizedPnL: 30 }),
      fill({ orderId: 4, realizedPnL: 25 }),
      fill({ orderId: 4, realizedPnL: 0 }),
      fill({ orderId: 5, realizedPnL: -5 }),
    ],
    { closingCount: 3, winRate: 66.7, commission: 5.3, realizedPnL: 50, netPnL: 49.7 },
  ],
  [
    'a trade in another currency, which can’t be added to dollars',
    [
      fill({ orderId: 1, realizedPnL: 30 }),
      fill({ orderId: 2, realizedPnL: 900, symbol: 'AAPL=5', instrument: toronto }),
    ],
    { closingCount: 1, winRate: 100, commission: 1, realizedPnL: 30, netPnL: 30 },
  ],
  [
    'a broker that doesn’t report P&L',
    [fill({ commission: null, realizedPnL: null })],
    { closingCount: null, winRate: null, commission: 0, realizedPnL: null, netPnL: null },
  ],
])('computes the day totals of %s', (_name, executions, expected) => {
  const totals = sumUpDay(groupExecutions(executions));
  // Rounds away floating-point noise; null and 0 pass through unchanged.
  const rounded = Object.entries(totals).map(([name, figure]: [string, number | null]) => [
    name,
    figure && Number(figure.toFixed(1)),
  ]);
  expect(Object.fromEntries(rounded)).toEqual(expected);
});

// "tpnkcs" and "TSLA" contain TP and SL by chance. They must not decide the tag, but a real suffix
// after them must.
it.each([
  ['SCALP_TP1', 'TP'],
  ['bracket_sl', 'SL'],
  ['BREAKEVEN_STOP', 'SL'],
  ['MAX_TIME_EXIT', 'MAX'],
  ['MANUAL-1798279411304', 'MAN'],
  ['PYSTRAT-sig_1798058040827_tpnkcs', 'MAN'],
  ['PYSTRAT-sig_1798058040827_tpnkcs-SL', 'SL'],
  ['strategy:s1:TSLA:2026-12-23', 'MAN'],
  ['strategy:s1:TSLA:2026-12-23-TP', 'TP'],
])('tags the order reference %s as %s', (reference, tag) => {
  expect(tagOf(reference).text).toBe(tag);
});
