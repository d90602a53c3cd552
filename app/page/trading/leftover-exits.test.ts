import { expect, it } from 'vitest';
import type {
  BrokerExecution,
  BrokerOrder,
  BrokerPosition,
  OrderAction,
} from '../../shared/broker-records';
import { findLeftoverExits } from './leftover-exits';

const order = (orderId: string, fields: Partial<BrokerOrder> = {}) =>
  ({
    orderId,
    symbol: 'BRK.B',
    action: 'SELL',
    orderType: 'LMT',
    status: 'Submitted',
    remaining: 100,
    filled: 0,
    parentId: null,
    role: 'parent',
    orderRef: 'MANUAL-1',
    orderTime: '2026-03-02T15:00:00Z',
    ...fields,
  }) as BrokerOrder;
const bracket = (parentId: string) => [
  order(`${parentId}-tp`, { parentId, role: 'take-profit' }),
  order(`${parentId}-sl`, { parentId, role: 'stop-loss', orderType: 'STP LMT', auxPrice: 95 }),
];
const stop = order('stop', { orderType: 'STP LMT', auxPrice: 95 });
const entry = (filled: number) => order('a', { action: 'BUY', filled, remaining: 100 - filled });

it.each<[string, number, BrokerOrder[], string, OrderAction?]>([
  ['the exits of a closed position', 0, bracket('a'), 'a-tp to 0, a-sl to 0'],
  ['no exits that fit the position', 100, bracket('a'), ''],
  ['exits larger than the rest of the position', 50, bracket('a'), 'a-tp to 50, a-sl to 50'],
  ['nothing for a part of a share', 100.5, bracket('a'), ''],
  [
    'the one of two brackets with the farther stop-loss',
    150,
    [...bracket('a'), { ...stop, orderId: 'far', auxPrice: 90 }],
    'far to 50',
  ],
  ['no stop-loss beside a take-profit for the same shares', 100, [stop, order('sale')], ''],
  ['exits that add to a reversed position', -100, bracket('a'), 'a-tp to 0, a-sl to 0'],
  ['nothing while the entry is unfilled', 0, [entry(0), ...bracket('a')], ''],
  ['nothing while the entry fills', 40, [entry(40), ...bracket('a')], ''],
  ['a stop for more than is held', 50, [stop], 'stop to 50'],
  ['a stop whose position was sold since', 0, [stop], 'stop to 0', 'SELL'],
  ['no stop that opens a position', 0, [stop], '', 'BUY'],
  ['no stop that adds to a short position', -50, [stop], ''],
  ['no ordinary order that reverses a position', 50, [order('sale')], ''],
])('finds %s', (_name, position, orders, expected, lastTrade) => {
  const fill = { symbol: 'BRK.B', action: lastTrade, execTime: '2026-03-02T16:00:00Z' };
  const positions = position ? [{ symbol: 'BRK-B', position } as BrokerPosition] : [];
  const exits = findLeftoverExits(
    { positions, openOrders: orders },
    lastTrade ? [fill as BrokerExecution] : [],
  );
  expect(
    exits.map(({ order: { orderId }, quantity }) => `${orderId} to ${quantity}`).join(', '),
  ).toBe(expected);
});
