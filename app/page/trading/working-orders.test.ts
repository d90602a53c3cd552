import { expect, it } from 'vitest';
import type { BrokerOrder } from '../../shared/broker-records';
import { measureExits, toEditRequest } from './working-orders';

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
  ['BUY', 100, ['tp +10', 'sl -5']],
  ['BUY', 80, ['tp +38', 'sl +19 passed']],
  ['BUY', 125, ['tp -12 passed', 'sl -24']],
  ['SELL', 100, ['tp +10 passed', 'sl -5 passed']],
])('a %s entry moved to %i has its exits at %j', (action, entryPrice, expected) => {
  const leg = { parentId: 'a', action: action === 'BUY' ? 'SELL' : 'BUY' } as const;
  const orders = [
    order('a', { action: action as 'BUY', orderType: 'LMT', lmtPrice: 101 }),
    order('tp', { ...leg, role: 'take-profit', orderType: 'LMT', lmtPrice: 110 }),
    order('sl', { ...leg, role: 'stop-loss', orderType: 'STP LMT', auxPrice: 95 }),
    order('other', { parentId: 'b', role: 'stop-loss', orderType: 'STP LMT', auxPrice: 200 }),
  ];
  const described = measureExits(orders, 'a', entryPrice).map(
    ({ exit, percent, isPassed }) =>
      `${exit.orderId} ${percent > 0 ? '+' : ''}${Math.round(percent)}${isPassed ? ' passed' : ''}`,
  );
  expect(described).toEqual(expected);
});

it('takes no stop-loss for an exit of the take-profit beside it', () => {
  const pair = [
    order('tp', { action: 'SELL', orderType: 'LMT', lmtPrice: 110 }),
    order('sl', { parentId: 'tp', action: 'SELL', role: 'stop-loss', orderType: 'STP' }),
  ];
  expect(measureExits(pair, 'tp', 112)).toEqual([]);
});
