/** The stop orders and entries that strategies leave at the broker. */
import { expect, test, vi } from 'vitest';
import type { BrokerId } from '../../shared/broker-records';
import { broker, openExits, openRouter, ownReference, setUpBroker } from './fixtures/exit-broker';
import { makeOrder, stop, target } from '../../shared/exit-plans/fixtures/orders';

setUpBroker();

// The broker is asked again and again without a pause.
vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }));

const yesterday = '2026-12-15T15:00:00Z';
const alone = { parentId: null, role: 'parent', orderRef: ownReference } as const;
const ownStop = { ...stop, ...alone };
const ownEntry = makeOrder('entry', { ...alone, action: 'BUY', orderTime: yesterday });

async function sendStop(quantity: number, brokerId?: BrokerId) {
  const send = await openExits([], undefined, brokerId);
  const execution = { strategyId: 'dip', symbol: 'ETH-USD' };
  const order = { quantity, orderType: 'stop', stopPrice: 97, outsideRth: true };
  return send({ ...order, orderRef: ownReference, execution });
}

test('a stop order for more than the strategy’s own shares protects the user’s, too', async () => {
  Object.assign(broker, { position: 12, strategies: [6], openOrders: [ownStop] });
  await sendStop(12);
  expect(broker.calls).toEqual(['stop at 97', 'sell 6 at 97']);
});

test('a stop order is for regular hours only', async () => {
  broker.openOrders = [];
  const submit = vi.spyOn(broker, 'onSubmit');
  await sendStop(6);
  expect(submit).toHaveBeenCalledWith(expect.objectContaining({ outsideRth: false }));
});

test('no stop order is sent beside a take-profit to a broker that reserves its shares', async () => {
  broker.openOrders = [target];
  expect(await sendStop(6, 'alpaca')).toMatchObject({ code: 'EXITS_IN_THE_WAY' });
  expect(broker.calls).toEqual([]);
});

test('yesterday’s stop order stays also while the broker shows no position', async () => {
  broker.openOrders = [];
  await sendStop(6);
  broker.openOrders = [{ ...ownStop, orderTime: yesterday }];
  broker.position = 0;
  await openRouter().readAccount();
  expect(broker.calls).toEqual(['sell 6 at 97']);
});

test('the cancel of yesterday’s entry isn’t repeated while the broker works on it', async () => {
  Object.assign(broker, { openOrders: [ownEntry], isSlow: true });
  await openRouter().readAccount();
  await openRouter().readAccount();
  expect(broker.calls).toEqual(['cancel entry']);
});

test('a strategy’s own entry that ends with its position is no news', async () => {
  const entry = { ...ownEntry, orderTime: null, filled: 4, remaining: 2 };
  Object.assign(broker, { position: 4, openOrders: [entry] });
  await (
    await openExits()
  )({ execution: { strategyId: 'dip', symbol: 'ETH-USD' } });
  expect(broker.calls).toEqual(['cancel entry', 'sell 4']);
  const { trades } = await openRouter().readAccount();
  expect(trades).toMatchObject({ cancelledEntries: [] });
});
