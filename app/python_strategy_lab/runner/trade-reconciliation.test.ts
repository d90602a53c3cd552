import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { BrokerExecution, BrokerOrder } from '../../shared/broker-records';
import { SIGNALS_FILE } from '../config';
import { readPerformance, resetPerformance } from '../storage/scoreboard';
import type { DeployedStrategy } from '../types';
import { reconcileBrokerClosedTrades } from './trade-reconciliation';
import type { BrokerTrades } from './types';

await vi.hoisted(() => import('../../../tests/helpers/own-data-root'));

const timeOf = (minute: number) => `2026-03-02T15:${minute}:00.000Z`;
const strategy = { id: 's', deployment: { updatedAt: timeOf(12) } } as DeployedStrategy;
const signal = { strategyId: 's', kind: 'entry', side: 'buy', symbol: 'BRK-B', price: 99 };
const signals = [
  { ...signal, id: 'sig_1_tpsl00' },
  { ...signal, id: 'sig_2_aaaaaa' },
  { ...signal, id: 'sig_3_sltp00', kind: 'exit', entrySignalId: 'sig_2_aaaaaa' },
  { ...signal, id: 'sig_4_aaaaaa', kind: 'exit', strategyId: 'other' },
];
const [FIRST, SECOND, EXIT, FOREIGN] = signals.map(({ id }) => `PYSTRAT-${id}`);
mkdirSync(path.dirname(SIGNALS_FILE), { recursive: true });
writeFileSync(SIGNALS_FILE, JSON.stringify(signals));

/** The minute is also the order's id. A negative quantity is a sale. */
const fill = (minute: number, shares: number, price: number, orderRef?: string) =>
  ({
    orderId: minute,
    symbol: 'BRK.B',
    action: shares > 0 ? 'BUY' : 'SELL',
    quantity: Math.abs(shares),
    price,
    execTime: timeOf(minute),
    realizedPnL: 0,
    orderRef,
  }) as BrokerExecution;

const order = (one: BrokerExecution, role = 'parent', parentId: number | null = null) =>
  ({
    ...one,
    status: 'Filled',
    filled: one.quantity,
    avgFillPrice: one.price,
    role,
    parentId,
  }) as unknown as BrokerOrder;

const entry = fill(10, 10, 100, FIRST);
const stop = fill(20, -10, 95, FIRST);
const ibTarget = fill(20, -10, 110, `${FIRST}-TP`);

test.each<[string, Partial<BrokerTrades>, [string, number][]]>([
  [
    'an exit signal in two fills',
    { executions: [entry, fill(20, -4, 101, EXIT), fill(20, -6, 106, EXIT)] },
    [['broker_exit', 40]],
  ],
  [
    'an exit larger than the entry',
    { executions: [entry, fill(20, -50, 101)] },
    [['broker_exit', 10]],
  ],
  [
    'an exit that is still filling (none)',
    { executions: [entry, fill(20, -4, 101)], openOrders: [order(fill(20, -10, 101))] },
    [],
  ],
  [
    'an exit before the deploy (none)',
    {
      executions: [entry, fill(11, -10, 101)],
      completedOrders: [order(fill(11, -10, 101, FIRST))],
    },
    [],
  ],
  ['the exit of another strategy (none)', { executions: [entry, fill(20, -10, 101, FOREIGN)] }, []],
  [
    'a stopped entry, then a second round trip',
    {
      executions: [entry, stop, fill(30, 10, 90, SECOND), fill(40, -10, 92, EXIT)],
      completedOrders: [order(entry), order(stop, 'stop-loss', 10)],
    },
    [
      ['broker_exit', 20],
      ['broker_stop_loss', -50],
    ],
  ],
  [
    'a leg that only its parent identifies',
    { completedOrders: [order(entry), order(fill(20, -10, 110), 'take-profit', 10)] },
    [['broker_take_profit', 100]],
  ],
  [
    'at Alpaca, which reports no P&L, a stopped entry and an exit signal',
    {
      executions: [
        entry,
        fill(20, -10, 95, 'leg'),
        fill(30, 10, 90, SECOND),
        fill(40, -10, 92, EXIT),
      ].map((one) => ({ ...one, realizedPnL: null })),
      completedOrders: [order(entry), order(fill(20, -10, 95, 'leg'), 'stop-loss', 10)],
    },
    [
      ['broker_exit', 20],
      ['broker_stop_loss', -50],
    ],
  ],
  [
    "the exit signal of yesterday's entry",
    { executions: [{ ...fill(20, -10, 104, EXIT), realizedPnL: null }] },
    [['broker_exit', 50]],
  ],
  [
    'an IB bracket leg that both passes find',
    { executions: [entry, ibTarget], completedOrders: [order(entry), order(ibTarget)] },
    [['broker_take_profit', 100]],
  ],
  [
    "an IB bracket leg of yesterday's entry",
    { completedOrders: [order(fill(20, -10, 95, `${FIRST}-SL`))] },
    [['broker_stop_loss', -40]],
  ],
])('records the closed trades for %s', (_, reported, expected) => {
  resetPerformance('s');
  const trades: BrokerTrades = {
    broker: 'ib',
    openOrders: [],
    completedOrders: [],
    executions: [],
    ...reported,
  };
  reconcileBrokerClosedTrades(strategy, trades);
  reconcileBrokerClosedTrades(strategy, trades);
  expect(readPerformance('s').recent.map(({ reason, pnl }) => [reason, pnl])).toEqual(expected);
});
