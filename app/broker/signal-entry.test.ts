import { expect, test, vi } from 'vitest';
import type { BrokerOrder } from '../shared/broker-records';
import type { StrategySignal } from '../shared/python-strategy-signals';
import { assertEntersOnce } from './signal-entry';

const signals = [
  { id: 'now', strategyId: 'dip', kind: 'entry' },
  { id: 'before', strategyId: 'dip', kind: 'entry' },
  { id: 'sale', strategyId: 'dip', kind: 'exit' },
  { id: 'others', strategyId: 'trend', kind: 'entry' },
] as StrategySignal[];

const order = (orderRef: string, terms: Partial<BrokerOrder> = {}) =>
  ({ orderRef, role: 'parent', status: 'Submitted', ...terms }) as BrokerOrder;
const own = order('PYSTRAT-now');
const holds = (strategyId: string, shares: number, symbol = 'NKE') => ({
  strategyShares: [{ strategyId, symbol, shares }],
});

test.each<[string, object, string | undefined]>([
  ['while its own order is open', { openOrders: [own] }, 'SIGNAL_USED'],
  ['once that has filled', { completedOrders: [{ ...own, status: 'Filled' }] }, 'SIGNAL_USED'],
  ['once a part of that has filled before its cancel', { executions: [own] }, 'SIGNAL_USED'],
  ['after it was cancelled', { completedOrders: [{ ...own, status: 'Cancelled' }] }, undefined],
  ['while an earlier entry is open', { openOrders: [order('PYSTRAT-before')] }, 'ENTRY_STILL_OPEN'],
  ['after an earlier entry has filled', holds('dip', 141), 'ENTERED_ALREADY'],
  ['while it is short', holds('dip', -141), 'ENTERED_ALREADY'],
  ['after its exit', { executions: [order('PYSTRAT-before'), order('PYSTRAT-sale')] }, undefined],
  ['beside a stop-loss that was put back', { openOrders: [order('PYSTRAT-before-SL')] }, undefined],
  ['beside its shares of another symbol', holds('dip', 141, 'KO'), undefined],
  [
    'beside another strategy',
    { ...holds('trend', 141), openOrders: [order('PYSTRAT-others')] },
    undefined,
  ],
  ['while the ledgers can’t be read', { strategyShares: null }, undefined],
])('the order of an entry signal, sent %s', async (_, reported, refusal) => {
  const none = { openOrders: [], completedOrders: [], executions: [], strategyShares: [] };
  const trades = { success: true, ...none, ...reported };
  const read = async () => ({ account: { success: true, positions: [] }, trades }) as never;
  const terms = { symbol: 'NKE', orderRef: 'PYSTRAT-now' };
  const sent = assertEntersOnce({ read }, terms, () => signals);
  const code = await sent.then(
    () => undefined,
    (error: { code: string }) => error.code,
  );
  expect(code).toBe(refusal);
});

test.each([
  ['is refused in another account', 'simulation SIM-DEMO NKE', 'OTHER_ACCOUNT'],
  ['goes out in its own', 'ib U1 NKE', undefined],
  ['goes to the first broker, if there was none', 'simulation model of dip NKE', undefined],
])('the order of an entry signal %s', async (_, heldIn, code) => {
  const none = { openOrders: [], completedOrders: [], executions: [], strategyShares: [] };
  const trades = { success: true, broker: 'ib', ...none };
  const account = { success: true, accountId: 'U1', positions: [] };
  const read = async () => ({ account, trades }) as never;
  const sent = assertEntersOnce({ read }, { symbol: 'NKE', orderRef: 'PYSTRAT-now' }, () => [
    { ...signals[0]!, symbol: 'NKE', heldIn },
  ]);
  expect(await sent.catch((error: object) => error)).toEqual(
    code && expect.objectContaining({ code, outcome: 'notSent' }),
  );
});

test('while the signals can’t be read, only the order of one isn’t sent', async () => {
  const send = (orderRef: string) =>
    assertEntersOnce({ read: vi.fn() }, { symbol: 'NKE', orderRef }, () => {
      throw new Error('EBUSY: resource busy or locked');
    });
  await expect(send('PYSTRAT-now')).rejects.toMatchObject({
    outcome: 'notSent',
    code: 'STRATEGY_SHARES_UNREADABLE',
  });
  await expect(send('MANUAL-1')).resolves.toBeUndefined();
});
