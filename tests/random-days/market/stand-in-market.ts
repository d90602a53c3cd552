import { etMinutesOfDay, etDateOf } from '../../../app/shared/market-time';
import { regularCloseOn, sessionMinutes } from '../../../app/shared/trading-calendar';
import type { Market as StandInMarket } from '../../../stand-ins/market-feed';
import type { Market } from './market';

const HALF_SPREAD = 0.01;

/** The day's market in the form that the brokers' stand-ins read. */
export function toStandInMarket(market: Market): StandInMarket {
  const adapted: Pick<StandInMarket, 'alwaysOpen' | 'find' | 'phaseNow' | 'quote'> = {
    alwaysOpen: false,

    find: (symbol) => ({
      symbol,
      name: symbol,
      kind: 'stock',
      price: 100,
      dailyDeviation: 0.01,
      // So little that larger orders fill in parts.
      dailyVolume: 100_000,
      seed: 1,
    }),

    phaseNow({ symbol }, now) {
      if (!market.isTrading(symbol, now)) return null;
      const minutes = etMinutesOfDay(now)!;
      if (minutes < sessionMinutes.regularOpen) return 'pre';
      return minutes < regularCloseOn(etDateOf(now)!) ? 'regular' : 'post';
    },

    quote({ symbol }, now) {
      const price = market.latestPrice(symbol, now);
      const previousClose = market.previousClose(symbol, now);
      return {
        trade: {
          price,
          size: 100,
          at: now,
          phase: adapted.phaseNow({ symbol } as never, now) ?? 'post',
        },
        bid: price - HALF_SPREAD,
        ask: price + HALF_SPREAD,
        dayVolume: 0,
        // Read at midnight, when the last session is that of the day before.
        session: {
          startsAt: 0,
          open: previousClose,
          high: previousClose,
          low: previousClose,
          close: previousClose,
          volume: 0,
        },
        previousClose,
        changeBase: previousClose,
      };
    },
  };
  return adapted as StandInMarket;
}
