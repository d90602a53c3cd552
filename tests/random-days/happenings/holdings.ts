/** Shares that come to the active account without an order. */
import fc from 'fast-check';
import { SYMBOLS } from '../day/symbols';
import { defineHappening } from './happening';

const symbol = fc.constantFrom(...SYMBOLS);

export const holdingHappenings = {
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
};
