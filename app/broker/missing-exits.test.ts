import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type {
  AccountReply,
  BrokerOrder,
  BrokerPosition,
  DailyTradesReply,
  RefusedOrder,
} from '../shared/broker-records';
import { countMissingShares } from '../shared/missing-exits';
import { createMissingExits } from './missing-exits';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-missing-'));
afterAll(() => rmSync(folder, { recursive: true }));

const refused = (orderId: number, role: RefusedOrder['role'] = 'stop-loss') =>
  ({ orderId, role, symbol: 'BRK-B', action: 'SELL', quantity: 100 }) as RefusedOrder;
const exit = (fields: Partial<BrokerOrder> = {}) =>
  ({
    ...{ orderId: 1, parentId: 7, symbol: 'BRK.B', action: 'SELL', orderType: 'STP LMT' },
    ...{ auxPrice: 95, remaining: 100, filled: 0, ...fields },
  }) as BrokerOrder;
const holding = (position: number) => [{ symbol: 'BRK.B', position } as BrokerPosition];

test.each([
  ['a position without exits', 100, [], 100],
  ['the second of two brackets', 200, [exit()], 100],
  ['a part', 150, [exit()], 50],
  ['a covered position', 100, [exit()], 0],
  ['a position with a target alone', 100, [exit({ orderType: 'LMT', auxPrice: null })], 100],
  ['a position beside a waiting bracket', 100, [exit(), exit({ orderId: 7, action: 'BUY' })], 100],
  ['a closed position', 0, [], 0],
  ['a reversed position', -100, [], 0],
])('counts the bare shares of %s', (_, position, openOrders, count) => {
  expect(countMissingShares(refused(5), { positions: holding(position), openOrders })).toBe(count);
});

test('remembers the day’s missing exits of each account until their shares are covered', () => {
  const clock = { time: Date.parse('2026-03-02T15:00:00Z') };
  const file = path.join(folder, 'exits.json');
  const open = () => createMissingExits({ file, now: () => clock.time });
  const paper = { broker: 'ib', tradingMode: 'paper', success: true };
  const list = (exits: ReturnType<typeof open>, orders?: RefusedOrder[], mode = 'paper') => {
    const reply = { ...paper, tradingMode: mode, openOrders: [], refusedOrders: orders };
    const complete = exits.complete(reply as unknown as DailyTradesReply);
    return complete.success && complete.refusedOrders?.map(({ orderId }) => orderId);
  };
  const hold = (exits: ReturnType<typeof open>, position: number) =>
    exits.settle({ ...paper, positions: holding(position) } as unknown as AccountReply);

  expect(list(open(), [refused(1), refused(2, 'parent')])).toEqual([2, 1]);
  const restarted = open();
  expect(list(restarted)).toEqual([1]);
  expect(list(restarted, undefined, 'live')).toBeUndefined();
  // The position may not show the fill yet.
  hold(restarted, 0);
  expect(list(restarted, [refused(1)])).toEqual([1]);
  clock.time += 120_000;
  hold(restarted, 100);
  expect(list(restarted)).toEqual([1]);
  hold(restarted, 0);
  expect(list(restarted, [refused(1)])).toEqual([]);
  // A new position isn't the one that the exit was for.
  hold(restarted, 100);
  expect(list(open(), [refused(1)])).toEqual([]);

  expect(list(restarted, [refused(3)])).toEqual([3]);
  clock.time += 86_400_000;
  expect(list(open())).toBeUndefined();
});
