import { etDateOf, etMinutesOfDay } from '../../app/shared/market-time';
import type { Phase, Quote } from '../market-feed';
import { shapeOfExchangeDay } from '../market-feed/day-shape';
import type { Order } from './orders';

/** Whether an order may trade in this market phase; null means that the market is closed. */
export function mayTrade(order: Order, phase: Phase | null, now: number): boolean {
  if (phase !== 'regular') return phase !== null && order.extendedHours;
  const { hours } = shapeOfExchangeDay(etDateOf(now)!);
  const minute = etMinutesOfDay(now)!;
  // Here, each auction lasts one minute.
  if (order.timeInForce === 'opg') return minute === hours?.regularOpen;
  if (order.timeInForce === 'cls') return minute + 1 === hours?.regularClose;
  return true;
}

export function reachesStop({ side, stopPrice }: Order, { trade }: Quote): boolean {
  if (stopPrice === null) return true;
  return side === 'buy' ? trade.price >= stopPrice : trade.price <= stopPrice;
}

/** The price at which the order would fill now, or null if its limit isn't reached. */
export function priceFor({ side, limitPrice }: Order, { bid, ask }: Quote): number | null {
  const price = side === 'buy' ? ask : bid;
  if (limitPrice === null) return price;
  return (side === 'buy' ? price <= limitPrice : price >= limitPrice) ? price : null;
}
