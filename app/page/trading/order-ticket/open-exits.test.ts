import { expect, it } from 'vitest';
import type { BrokerOrder } from '../../../shared/broker-records';
import { findOpenExits } from './open-exits';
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
  ['of the whole position', 100, bracket('a'), 100, ['a-tp', 'a-sl']],
  ['larger than what is left', 100, bracket('a'), 40, ['a-tp', 'a-sl']],
  ['unless enough is left for one of the two', 200, bracket('a'), 100, []],
  [
    'of two entries, which can both fill',
    200,
    [...bracket('a'), ...bracket('b')],
    50,
    ['a-tp', 'a-sl', 'b-tp', 'b-sl'],
  ],
  ['set by hand for the next session', 100, [order('stop')], 100, ['stop']],
  [
    'unless their entry still waits',
    100,
    [order('a', { action: 'BUY' }), ...bracket('a')],
    100,
    [],
  ],
  [
    'but no other orders',
    100,
    [order('x', { symbol: 'AAPL' }), order('y', { action: 'BUY' })],
    100,
    [],
  ],
  ['not when the order adds to the position', -100, bracket('a'), 100, []],
  ['whose position is gone or not reported yet', null, bracket('a'), 100, ['a-tp', 'a-sl']],
  ['but no entries', null, [order('short')], 100, []],
])('finds the open exits %s', (_name, held, openOrders, quantity, expected) => {
  const host = { symbol: 'BRK-B', openPositionQuantity: held, openOrders } as TicketHost;
  const exits = findOpenExits(host, { side: 'sell', quantity });
  expect(exits.map(({ orderId }) => orderId)).toEqual(expected);
});
