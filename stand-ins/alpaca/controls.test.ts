/*
 * Drives a controlled account directly, without HTTP, on a clock that moves only when a test adds
 * to it. The steps offer shares, have the market checked and then assert on the order objects. The
 * account updates these in place, so an order kept from an earlier step shows its present state.
 */
import { beforeEach, expect, test } from 'vitest';
import { createControlledAccount } from './controls';

let time: number;
let account: ReturnType<typeof createControlledAccount>;
beforeEach(() => {
  // A Wednesday at 13:30 in New York.
  time = Date.parse('2026-12-16T18:30:00Z');
  account = createControlledAccount({ now: () => time });
});

const submit = (terms: object) => {
  const common = { symbol: 'AAPL', side: 'buy', type: 'market', time_in_force: 'day' };
  return account.site.submit({ ...common, ...terms });
};
/** One market check confirms an order, each further one fills at most this many shares. */
const fill = (shares: number) => {
  account.setLiquidity(shares);
  account.look();
  account.setLiquidity(0);
};

test('an order trades until its change is confirmed, and the new one for the full quantity', () => {
  account.delayConfirmations(60_000);
  const order = submit({ qty: '100' });
  fill(0);
  const newer = account.site.replace(order.id, { qty: '90' });
  fill(40);
  expect(order).toMatchObject({ status: 'pending_replace', filled: 40, replacedBy: newer.id });
  // The minute equals the delay, so the next check confirms the change. The 40 shares on offer go
  // to neither order: the old one has ended and the new one still has 0.
  time += 60_000;
  fill(40);
  expect(order).toMatchObject({ status: 'replaced', filled: 40 });
  expect(newer).toMatchObject({ status: 'new', filled: 0, quantity: 90, replaces: order.id });

  // 50 is valid when requested, as nothing has filled yet. The 60 shares that trade before the
  // confirmation exceed it, so the change is rejected and the order keeps its 90.
  const tooLate = account.site.replace(newer.id, { qty: '50' });
  fill(60);
  time += 60_000;
  fill(0);
  expect(tooLate.status).toBe('rejected');
  expect(newer).toMatchObject({ status: 'partially_filled', replacedBy: null });

  account.site.cancel(newer.id);
  fill(20);
  expect(newer).toMatchObject({ status: 'pending_cancel', filled: 80 });
  time += 60_000;
  fill(20);
  expect(newer).toMatchObject({ status: 'canceled', filled: 80 });
});

test('an order by amount buys parts of shares, which can be sold but not sold short', () => {
  const order = submit({ notional: '500' });
  account.look();
  account.look();
  expect(order.status).toBe('filled');
  expect(order.filledValue).toBeCloseTo(500, 4);
  const exit = submit({ side: 'sell', qty: String(order.filled) });
  // The open exit already claims the whole position, so not even one dollar's worth is left to
  // sell.
  expect(() => submit({ side: 'sell', notional: '1' })).toThrow('insufficient qty available');
  account.look();
  account.look();
  expect(exit.status).toBe('filled');
  expect(() => submit({ side: 'sell', qty: '0.5' })).toThrow('cannot be sold short');
  const bracket = { order_class: 'oto', take_profit: { limit_price: '9000' } };
  expect(() => submit({ qty: '1.5', ...bracket })).toThrow('must be simple orders');
});
