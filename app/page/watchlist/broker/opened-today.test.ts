import { expect, it } from 'vitest';
import type { BrokerExecution, BrokerPosition } from '../../../shared/broker-records';
import { findOpenTime } from './opened-today';

const fill = (action: 'BUY' | 'SELL', quantity: number, hour: number, symbol = 'TSLA') =>
  ({ symbol, action, quantity, execTime: `2026-03-02T${hour}:00:00Z` }) as BrokerExecution;

const fills = [
  fill('SELL', 5, 18),
  fill('BUY', 15, 15),
  fill('BUY', 5, 16),
  fill('BUY', 9, 14, 'F'),
];

it.each([
  ['opened by today’s fills', 15, null, '2026-03-02T15:00:00Z'],
  ['held since before today', 25, null, null],
  ['with a time from its broker', 15, '2026-02-02T15:00:00Z', '2026-02-02T15:00:00Z'],
])('finds the open time of a position %s', (_name, quantity, openTime, expected) => {
  const position = { symbol: 'TSLA', position: quantity, openTime } as BrokerPosition;
  expect(findOpenTime(position, fills)).toBe(expected);
  expect(findOpenTime({ ...position, symbol: 'IBM' }, fills)).toBe(openTime);
});
