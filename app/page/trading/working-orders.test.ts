import { expect, it } from 'vitest';
import type { BrokerOrder } from '../../shared/broker-records';
import { toEditRequest } from './working-orders';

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
