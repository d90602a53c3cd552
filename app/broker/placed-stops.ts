/**
 * The stop-losses that work at each account until the end of the day. After that, a broker lists them
 * no more, and only this file tells that the shares were protected.
 */
import { createLogger } from '../platform/logger';
import { createStoredList } from '../platform/stored-list';
import { resolveRuntimeDataPath } from '../python-runtime';
import type { BrokerOrder, RefusedOrder } from '../shared/broker-records';
import { etDateOf, etMinutesOfDay } from '../shared/market-time';
import { isProtectiveStop } from '../shared/missing-exits';
import { regularCloseOn, sessionMinutes } from '../shared/trading-calendar';

const logger = createLogger('MissingExits');

interface PlacedStop {
  account: string;
  /** As it is reported once the day is over. */
  order: RefusedOrder;
  outsideRth: boolean;
  /** When it was first listed. Milliseconds since 1970. */
  since: number;
}

/** Whether the day to which the stop was limited is over. */
function hasDayEnded({ outsideRth, since }: PlacedStop, now: number): boolean {
  const date = etDateOf(now);
  if (date === null || date !== etDateOf(since)) return true;
  const end = outsideRth ? sessionMinutes.extendedClose : regularCloseOn(date);
  return (etMinutesOfDay(now) ?? 0) >= end;
}

export interface PlacedStopsOptions {
  file?: string;
  now?: () => number;
}

export function createPlacedStops({
  file = resolveRuntimeDataPath('data', 'placed_stops.json'),
  now = Date.now,
}: PlacedStopsOptions = {}) {
  const list = createStoredList<PlacedStop>({
    file,
    keyOf: ({ account, order }) => `${account} ${order.orderId}`,
    logger,
  });

  /** Takes the account's open orders. Returns the stops that have ended with their day. */
  return function follow(account: string, openOrders: readonly BrokerOrder[]): RefusedOrder[] {
    const stops = list.get();
    const others = stops.filter((stop) => stop.account !== account);
    const known = stops.filter((stop) => stop.account === account);
    const find = (id: BrokerOrder['orderId']) => known.find(({ order }) => order.orderId === id);
    const working = openOrders
      .filter((order) => order.tif === 'DAY' && isProtectiveStop(order, openOrders))
      .map(({ orderId, symbol, action, remaining, outsideRth }): PlacedStop => {
        const order = { orderId, symbol, action, quantity: remaining, role: 'stop-loss' } as const;
        const since = find(orderId)?.since ?? now();
        return { account, order: { ...order, reason: null, cause: 'day' }, outsideRth, since };
      });
    const next = [...others, ...working];
    if (JSON.stringify(next) !== JSON.stringify(stops)) list.change(() => next);
    return known
      .filter(({ order }) => !openOrders.some(({ orderId }) => orderId === order.orderId))
      .filter((stop) => hasDayEnded(stop, now()))
      .map(({ order }) => order);
  };
}
