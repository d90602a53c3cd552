/** What the user does at the broker's own site, or in its program. */
import fc from 'fast-check';
import { SYMBOLS } from '../day/symbols';
import { findHolding } from '../judge/ledger';
import { defineHappening } from './happening';

export const siteHappenings = {
  "person trades at the broker's site": defineHappening({
    weight: 2,
    details: { symbol: fc.constantFrom(...SYMBOLS), shares: fc.constantFrom(10, 25, -5, -20) },
    run({ computer: { broker }, clock }, { symbol: name, shares }) {
      const events = { fills: broker.listFills(), entered: broker.listEntered?.() ?? [] };
      const held = findHolding(name, clock.now, events)?.quantity ?? 0;
      if (shares > 0 || held + shares >= 0) broker.site?.trade(name, shares);
    },
    isOutside: true,
  }),
  "person cancels an order at the broker's site": defineHappening({
    weight: 2,
    details: { place: fc.nat({ max: 5 }) },
    run({ computer: { broker, person } }, { place }) {
      const open = broker.listOrders().filter(({ isOpen }) => isOpen);
      const order = open[place % open.length];
      if (!order || !broker.site) return;
      person.noteCancel(order, broker);
      broker.site.cancel(order.id);
    },
    isOutside: true,
  }),
};
