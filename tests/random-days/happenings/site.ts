/** What the user does at the broker's own site, or in its program. */
import fc from 'fast-check';
import { symbol } from '../day/symbols';
import { findHolding } from '../judge/ledger';
import { ownPriceOf } from '../judge/prices';
import { percents } from '../variants';
import { defineHappening, pick, place } from './happening';

export const siteHappenings = {
  "person trades at the broker's site": defineHappening({
    weight: 2,
    details: { symbol, shares: fc.constantFrom(10, 25, -5, -20) },
    run({ computer: { broker }, clock }, { symbol: name, shares }) {
      const events = { fills: broker.listFills(), entered: broker.listEntered() };
      const held = findHolding(name, clock.now, events)?.quantity ?? 0;
      if (shares > 0 || held + shares >= 0) broker.site?.trade(name, shares);
    },
  }),
  "person cancels an order at the broker's site": defineHappening({
    weight: 2,
    details: { place },
    run({ computer: { broker, person } }, details) {
      const open = broker.listOrders().filter(({ isOpen }) => isOpen);
      const order = pick(open, details.place);
      if (!order || !broker.site) return;
      person.noteCancel(order, broker);
      broker.site.cancel(order.id);
    },
  }),
  "person changes an order at the broker's site": defineHappening({
    weight: 4,
    details: { place, percent: percents(-1, 1) },
    run({ computer: { broker, person } }, { percent, ...details }) {
      const open = broker.listOrders().filter((one) => one.isOpen && ownPriceOf(one));
      const order = pick(open, details.place);
      if (!order || !broker.site) return;
      const move = (price: number | null) => price && Math.round(price * (100 + percent)) / 100;
      const prices = { stopPrice: move(order.stopPrice), limitPrice: move(order.limitPrice) };
      person.noteEdit({ ...order, orderId: order.id, price: ownPriceOf(prices)! });
      broker.site.change(order.id, prices);
    },
  }),
};
