import { isRegularSession } from '../../../app/shared/trading-calendar';
import type { Market as StandInMarket } from '../../../stand-ins/market-feed';
import type { Market } from './market';

const HALF_SPREAD = 0.01;

/** The day's market, as far as the stand-in for Alpaca reads one. */
export function toStandInMarket(market: Market): StandInMarket {
  const adapted = {
    alwaysOpen: false,

    // So little trades that larger orders fill in parts.
    find: (symbol: string) => ({ symbol, kind: 'stock', dailyVolume: 100_000 }),

    phaseNow({ symbol }: { symbol: string }, now: number) {
      if (!market.isTrading(symbol, now)) return null;
      return isRegularSession(now) ? 'regular' : 'post';
    },

    quote({ symbol }: { symbol: string }, now: number) {
      const price = market.latestPrice(symbol, now);
      const previousClose = market.previousClose(symbol, now);
      return {
        trade: { price },
        bid: price - HALF_SPREAD,
        ask: price + HALF_SPREAD,
        // Read at midnight, when the last session is that of the day before.
        session: { close: previousClose },
        previousClose,
      };
    },
  };
  return adapted as never;
}
