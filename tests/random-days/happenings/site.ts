/** What changes an account without the app: the user does it at the broker's site, or shares just come. */
import fc from 'fast-check';
import { symbol } from '../day/symbols';
import { keepLedger } from '../judge/ledger';
import { ownPriceOf } from '../judge/prices';
import { percents } from '../variants';
import { defineHappening, pick, place } from './happening';

const transfer = {
  symbol,
  /**
   * From another broker, or less than one from a dividend that is reinvested. Beside the 5 of a strategy, 30
   * without a cost would look like a split.
   */
  shares: fc.constantFrom(0.3, 0.5, 31, 50.5),
  /** 0 if the other broker hasn't told their cost. */
  price: fc.oneof(fc.constant(0), fc.integer({ min: 50, max: 200 })),
};

/** Shares that no order has bought. */
export const transfers = fc.record(transfer);

export const siteHappenings = {
  'shares come without an order': defineHappening({
    weight: 3,
    details: transfer,
    run: ({ computer }, { symbol: name, shares, price }) =>
      computer.broker.changes.receive?.(name, shares, price),
  }),
  "person trades at the broker's site": defineHappening({
    weight: 4,
    details: { symbol, shares: fc.constantFrom(10, 25, -5, -20) },
    run({ computer: { broker } }, { symbol: name, shares }) {
      if (shares > 0) return broker.site?.trade(name, shares);
      const { holdings } = keepLedger(0, broker.listFills(), broker.changes.list);
      const held = [...holdings].find(([, { quantity }]) => quantity >= 1);
      if (held) broker.site?.trade(held[0], Math.max(shares, -Math.floor(held[1].quantity)));
    },
  }),
  "person changes or cancels an order at the broker's site": defineHappening({
    weight: 6,
    details: { place, percent: percents(-1, 1), isCancelled: fc.constantFrom(true, false, false) },
    run({ computer: { broker, person } }, { percent, isCancelled, ...details }) {
      const open = broker.listOrders().filter((one) => one.isOpen && ownPriceOf(one));
      const order = pick(open, details.place);
      if (!order || !broker.site) return;
      if (isCancelled) {
        person.noteCancel(order);
        return broker.site.cancel(order.id);
      }
      const move = (price: number | null) => price && Math.round(price * (100 + percent)) / 100;
      const prices = { stopPrice: move(order.stopPrice), limitPrice: move(order.limitPrice) };
      person.noteEdit({ ...order, orderId: order.id, price: ownPriceOf(prices)! });
      broker.site.change(order.id, prices);
    },
  }),
};
