/** Shares that come to the active account without an order. */
import fc from 'fast-check';
import { symbol } from '../day/symbols';
import { defineHappening } from './happening';

const transfer = {
  symbol,
  shares: fc.constantFrom(30, 50.5),
  /** 0 if the other broker hasn't told their cost. */
  price: fc.oneof(fc.constant(0), fc.integer({ min: 50, max: 200 })),
};

/** Shares that another broker has bought. */
export const transfers = fc.record(transfer);

export const holdingHappenings = {
  'a dividend is reinvested': defineHappening({
    weight: 2,
    details: { symbol, shares: fc.constantFrom(0.3, 0.5) },
    run: ({ computer, market, clock }, { symbol: name, shares }) =>
      computer.broker.receive?.(name, shares, market.latestPrice(name, clock.now)),
  }),
  'shares come from another broker': defineHappening({
    details: transfer,
    run: ({ computer }, { symbol: name, shares, price }) =>
      computer.broker.receive?.(name, shares, price),
  }),
};
