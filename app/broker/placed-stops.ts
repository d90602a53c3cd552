/**
 * The stop-losses that work at each account until the end of the day. After that, a broker lists them
 * no more, and only this file tells that the shares were protected.
 */
import { createLogger } from '../platform/logger';
import { createStoredList } from '../platform/stored-list';
import { resolveRuntimeDataPath } from '../python-runtime';
import type { BrokerOrder, BrokerPosition, RefusedOrder } from '../shared/broker-records';
import { isActiveExit, isStopOrder } from '../shared/exit-orders';
import { etDateOf, etMinutesOfDay } from '../shared/market-time';
import { isSameSymbol } from '../shared/symbols';
import { regularCloseOn, sessionMinutes } from '../shared/trading-calendar';

const logger = createLogger('MissingExits');

interface PlacedStop {
  account: string;
  /** As it is reported once the day is over. */
  order: RefusedOrder;
  outsideRth: boolean;
  /** When it was first listed. Milliseconds since 1970. */
  since: number;
  /**
   * Only while its entry is unfilled: the shares held then, or null if unknown. The entry may fill
   * while nobody looks, and more shares tell so.
   */
  heldBefore?: number | null;
}

function countHeld({ symbol, action }: RefusedOrder, positions: readonly BrokerPosition[]): number {
  const position = positions.find((one) => isSameSymbol(one.symbol, symbol))?.position ?? 0;
  return Math.max(0, action === 'SELL' ? position : -position);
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

  const positionsOf = new Map<string, readonly BrokerPosition[]>();

  function save(next: PlacedStop[]): void {
    if (JSON.stringify(next) !== JSON.stringify(list.get())) list.change(() => next);
  }

  return {
    /** Takes the account's open orders. Returns the stops that have ended with their day. */
    follow(account: string, openOrders: readonly BrokerOrder[]): RefusedOrder[] {
      const others = list.get().filter((stop) => stop.account !== account);
      const known = list.get().filter((stop) => stop.account === account);
      const working = openOrders
        .filter((order) => order.tif === 'DAY' && isStopOrder(order))
        .map((stop): PlacedStop => {
          const { orderId, symbol, action, remaining: quantity, outsideRth } = stop;
          const terms = { orderId, symbol, action, quantity, role: 'stop-loss' } as const;
          const order = { ...terms, reason: null, cause: 'day' } as const;
          const before = known.find((one) => one.order.orderId === orderId);
          const since = before?.since ?? now();
          const positions = positionsOf.get(account);
          const held = positions ? countHeld(order, positions) : null;
          const heldBefore = before?.heldBefore ?? held;
          const isWaiting = !isActiveExit(stop, openOrders);
          return { account, order, outsideRth, since, ...(isWaiting && { heldBefore }) };
        });
      const ended = known
        .filter(({ order }) => !openOrders.some(({ orderId }) => orderId === order.orderId))
        .filter((stop) => hasDayEnded(stop, now()));
      const isUndecided = ({ heldBefore }: PlacedStop) => heldBefore !== undefined;
      save([...others, ...working, ...ended.filter(isUndecided)]);
      return ended.filter((stop) => !isUndecided(stop)).map(({ order }) => order);
    },

    /**
     * Takes the account's positions. Returns the ended stops whose entry has filled since it was last
     * seen, each for the shares that have come since.
     */
    compare(account: string, positions: readonly BrokerPosition[]): RefusedOrder[] {
      positionsOf.set(account, positions);
      const arrived: RefusedOrder[] = [];
      const next = list.get().flatMap((stop): PlacedStop[] => {
        const { order, heldBefore } = stop;
        if (stop.account !== account || heldBefore === undefined) return [stop];
        const held = countHeld(order, positions);
        if (!hasDayEnded(stop, now())) return [{ ...stop, heldBefore: held }];
        const quantity = heldBefore === null ? 0 : Math.min(order.quantity, held - heldBefore);
        if (quantity > 0) arrived.push({ ...order, quantity });
        return [];
      });
      save(next);
      return arrived;
    },
  };
}
