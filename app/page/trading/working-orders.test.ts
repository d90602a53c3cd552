import { expect, it } from 'vitest';
import type { BrokerOrder } from '../../shared/broker-records';
import { findPassedExits, toEditRequest } from './working-orders';

it.each([
  ['MKT', 'market'],
  ['LMT', 'limit'],
  ['STP', 'stop'],
  ['STP LMT', 'stop'],
  ['TRAILING_STOP', undefined],
  ['REL', undefined],
])('maps the order type %s to %s for editing', (orderType, expected) => {
  const order = { orderId: 7, symbol: 'AAPL', orderType, auxPrice: 95.5 } as BrokerOrder;
  expect(toEditRequest(order)?.orderType).toBe(expected);
});

const order = (orderId: string, fields: Partial<BrokerOrder>) =>
  ({ orderId, ...fields }) as BrokerOrder;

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
