/** What happens to the active account outside of the app. */
import fc from 'fast-check';
import { SYMBOLS } from '../day/symbols';
import { findHolding } from '../judge/ledger';
import { defineHappening } from './happening';

const symbol = fc.constantFrom(...SYMBOLS);

export const outsideHappenings = {
  'a dividend is reinvested': defineHappening({
    weight: 2,
    details: { symbol, shares: fc.constantFrom(0.3, 0.5) },
    run: ({ computer, market, clock }, { symbol: name, shares }) =>
      computer.broker.receive?.(name, shares, market.latestPrice(name, clock.now)),
    isOutside: true,
  }),
  'shares come from another broker': defineHappening({
    details: {
      symbol,
      shares: fc.constantFrom(30, 50.5),
      price: fc.integer({ min: 50, max: 200 }),
    },
    run: ({ computer }, { symbol: name, shares, price }) =>
      computer.broker.receive?.(name, shares, price),
    isOutside: true,
  }),
  "person trades at the broker's site": defineHappening({
    weight: 2,
    details: { symbol, shares: fc.constantFrom(10, 25, -5, -20) },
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
