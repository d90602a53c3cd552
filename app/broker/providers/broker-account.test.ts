import { expect, test } from 'vitest';
import type { BrokerMeta, BrokerOrder } from '../../shared/broker-records';
import { createBrokerAccount } from './broker-account';

test.each<[boolean, Partial<BrokerOrder>]>([
  [true, { status: 'PreSubmitted' }],
  [true, { status: 'PartiallyFilled', remaining: 4 }],
  [true, { status: 'PendingCancel' }],
  [false, { remaining: 0 }],
  // How many shares an order by amount is for may be unknown.
  [true, { remaining: 0, notional: 500 }],
  [false, { status: 'Filled' }],
  [false, { status: 'ApiCancelled' }],
  [false, { status: 'Inactive' }],
])('lists an order as open (%s) with %j', async (isOpen, fields) => {
  const openOrders = [{ status: 'Submitted', remaining: 10, ...fields }];
  const read = async () => ({ account: {}, trades: { success: true, openOrders } });
  const account = createBrokerAccount({} as BrokerMeta, { read } as never);
  const { trades } = await account.read();
  expect(trades).toMatchObject({ openOrders: isOpen ? openOrders : [], openCount: Number(isOpen) });
});
