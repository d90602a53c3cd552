import { expect, it } from 'vitest';
import type { BrokerOrder } from '../../../shared/broker-records';
import { findOpenExits, findPassedExits } from './open-exits';
import { type TicketHost } from './order-logic';

const order = (orderId: string, fields: Partial<BrokerOrder> = {}) =>
  ({
    orderId,
    symbol: 'BRK.B',
    action: 'SELL',
    remaining: 100,
    filled: 0,
    parentId: null,
    role: 'parent',
    ...fields,
  }) as BrokerOrder;
const bracket = (parentId: string) => [
  order(`${parentId}-tp`, { parentId, role: 'take-profit' }),
  order(`${parentId}-sl`, { parentId, role: 'stop-loss' }),
];

it.each<[string, number | null, BrokerOrder[], number, string[]]>([
  ['both exits of a bracket', 100, bracket('a'), 100, ['a-tp', 'a-sl']],
  ['exits larger than the remaining position', 100, bracket('a'), 40, ['a-tp', 'a-sl']],
  ['nothing if the rest covers the one exit that can fill', 200, bracket('a'), 100, []],
  [
    'the exits of two entries, of which two can fill',
    200,
    [...bracket('a'), ...bracket('b')],
    50,
    ['a-tp', 'a-sl', 'b-tp', 'b-sl'],
  ],
  ['a manual stop', 100, [order('stop')], 100, ['stop']],
  [
    'nothing while the entry is unfilled',
    100,
    [order('a', { action: 'BUY' }), ...bracket('a')],
    100,
    [],
  ],
  [
    'no orders of another symbol or side',
    100,
    [order('x', { symbol: 'AAPL' }), order('y', { action: 'BUY' })],
    100,
    [],
  ],
  ['nothing if the order adds to the position', -100, bracket('a'), 100, []],
  ['exits without a reported position', null, bracket('a'), 100, ['a-tp', 'a-sl']],
  ['no entries', null, [order('short')], 100, []],
])('findOpenExits returns %s', (_name, held, openOrders, quantity, expected) => {
  const host = { symbol: 'BRK-B', openPositionQuantity: held, openOrders } as TicketHost;
  const exits = findOpenExits(host, { side: 'sell', quantity });
  expect(exits.map(({ orderId }) => orderId)).toEqual(expected);
});

it.each([
  ['BUY', 100, []],
  ['BUY', 94, ['sl']],
  ['BUY', 111, ['tp']],
  ['SELL', 100, ['tp', 'sl']],
] as const)('a %s entry moved to %i passes its exits %j', (action, entryPrice, expected) => {
  const exits = [
    order('tp', { parentId: 'a', role: 'take-profit', orderType: 'LMT', lmtPrice: 110 }),
    order('sl', { parentId: 'a', role: 'stop-loss', orderType: 'STP LMT', auxPrice: 95 }),
    order('other', { parentId: 'b', role: 'stop-loss', orderType: 'STP LMT', auxPrice: 200 }),
  ];
  const passed = findPassedExits(exits, { orderId: 'a', action }, entryPrice);
  expect(passed.map(({ orderId }) => orderId)).toEqual(expected);
});
