import { etDateOf, etMinutesOfDay } from '../../app/shared/market-time';
import { endOfDayOrder } from '../market-feed';
import { shapeOfExchangeDay } from '../market-feed/day-shape';
import type { Order } from './orders';

/** When orders trade, and when day orders expire. */
export interface TradingHours {
  mayTrade(order: Order, now: number): boolean;
  hasEnded(order: Order, now: number): boolean;
}

/** Only limit orders may trade outside regular hours. */
const tradesLong = ({ outsideRth, orderType }: Order) => outsideRth && orderType !== 'MKT';

export const exchangeHours: TradingHours = {
  mayTrade(order, now) {
    const { hours } = shapeOfExchangeDay(etDateOf(now)!);
    if (!hours) return false;
    const minutes = etMinutesOfDay(now)!;
    return tradesLong(order)
      ? minutes >= hours.premarketOpen && minutes < hours.extendedClose
      : minutes >= hours.regularOpen && minutes < hours.regularClose;
  },
  hasEnded: (order, now) =>
    order.tif === 'DAY' &&
    now >= endOfDayOrder({ submittedAt: order.placedAt, extendedHours: tradesLong(order) }),
};

/** Always open, but day orders still expire at the exchange's close. */
export const longHours: TradingHours = { ...exchangeHours, mayTrade: () => true };

/** Used by tests, which must not depend on the time of day. */
export const noHours: TradingHours = { mayTrade: () => true, hasEnded: () => false };
