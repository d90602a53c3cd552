import { addDays } from '../../app/shared/calendar-dates';
import { etDateOf, etMinutesOfDay, etToInstant } from '../../app/shared/market-time';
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

/** Returns when an order begins to work that was placed outside its hours. */
export function findOpening(order: Order, now: number): number {
  for (let date = etDateOf(now)!; ; date = addDays(date, 1)) {
    const { hours } = shapeOfExchangeDay(date);
    if (!hours) continue;
    const minute = tradesLong(order) ? hours.premarketOpen : hours.regularOpen;
    const opening = etToInstant(date)! + minute * 60_000;
    if (opening > now) return opening;
  }
}

/** Always open, but day orders still expire at the exchange's close. */
export const longHours: TradingHours = { ...exchangeHours, mayTrade: () => true };

/** Used by tests, which must not depend on the time of day. */
export const noHours: TradingHours = { mayTrade: () => true, hasEnded: () => false };
