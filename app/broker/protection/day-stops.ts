/** Follows the stop-losses that are limited to a day, as all are at Interactive Brokers and Alpaca. */
import type { AccountName, BrokerSubmitResult, RefusedOrder } from '../../shared/broker-records';
import { addDays } from '../../shared/calendar-dates';
import { coverOf, isStopOrder, type Holdings } from '../../shared/exit-cover';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { etDateOf, etToInstant } from '../../shared/market-time';
import { judgeSubmission } from '../../shared/submitted-orders';
import { canonicalSymbol } from '../../shared/symbols';
import { nextTradingDay, regularCloseOn, sessionMinutes } from '../../shared/trading-calendar';
import { toMilliseconds } from '../../shared/value-readers';
import type { DayStop, MissingExit } from './records';

const EXTENDED_MINUTES = sessionMinutes.extendedClose - sessionMinutes.regularClose;

type Terms = Pick<RefusedOrder, 'orderId' | 'symbol' | 'action' | 'quantity' | 'entryId'>;

const describeStop = ({ orderId, symbol, action, quantity, entryId }: Terms): RefusedOrder => ({
  orderId,
  symbol,
  action,
  quantity,
  entryId,
  role: 'stop-loss',
  reason: null,
  cause: 'day',
});

const countHeld = ({ symbol, action }: Terms, holdings: Holdings): number =>
  coverOf(holdings, symbol, action === 'SELL' ? 'sell' : 'buy').held;

/** Returns when the day of an order ends: after the close, that is the next one. */
function findDayEnd(placedAt: number, outsideRth: boolean): number {
  for (let date = etDateOf(placedAt)!; ; date = addDays(date, 1)) {
    date = nextTradingDay(date);
    const minutes = regularCloseOn(date) + (outsideRth ? EXTENDED_MINUTES : 0);
    const end = etToInstant(date)! + minutes * 60_000;
    if (end > placedAt) return end;
  }
}

/**
 * Returns the stop-loss of an order that was sent at that time: perhaps nobody looks before its day
 * ends. The broker's answer may have come after that, once the computer was awake again. `before`: the
 * account as it was last read, if it was.
 */
export function findSubmittedStop(
  { symbol, quantity, tif, outsideRth }: ManualOrderPayload,
  result: BrokerSubmitResult,
  account: AccountName,
  { sentAt, now, before }: { sentAt: number; now: number; before: Holdings | undefined },
): DayStop | null {
  const { orders, stopLossQuantity } = result;
  const { parent, isRefused } = judgeSubmission(result);
  const leg = orders.find(({ role }) => role === 'stop-loss');
  const stop = leg ?? parent;
  if (tif !== 'DAY' || isRefused || !stop || !isStopOrder({ orderType: stop.type })) return null;
  const size = leg ? (stopLossQuantity ?? quantity) : quantity;
  const entryId = leg ? parent?.orderId : null;
  const order = describeStop({ ...stop, symbol, quantity: size, entryId });
  const endsAt = findDayEnd(sentAt, outsideRth);
  const seen = before && { held: countHeld(order, before), opening: leg ? size : 0 };
  return { account, order, since: now, state: 'working', endsAt, ...seen };
}

/**
 * Returns what is missing of stop-losses whose day is over: not those that have filled, and not those
 * whose entry hasn't.
 */
function endWithDay(stops: readonly DayStop[], holdings: Holdings, since: number): MissingExit[] {
  const isAwaited = ({ order }: DayStop) =>
    holdings.openOrders.some(({ orderId }) => orderId === order.entryId);
  /** By symbol: the shares that are no longer held, or not yet. */
  const gone = new Map<string, number>();
  for (const stop of stops.filter((one) => !isAwaited(one))) {
    const { order, held = 0, opening = 0 } = stop;
    const key = canonicalSymbol(order.symbol);
    gone.set(key, (gone.get(key) ?? held - countHeld(order, holdings)) + opening);
  }
  return stops
    .toSorted((first, second) => (second.opening ?? 0) - (first.opening ?? 0))
    .flatMap((stop): MissingExit[] => {
      const { account, order } = stop;
      const key = canonicalSymbol(order.symbol);
      const left = isAwaited(stop) ? 0 : Math.max(0, gone.get(key) ?? 0);
      const quantity = Math.max(0, order.quantity - left);
      gone.set(key, (gone.get(key) ?? 0) - (order.quantity - quantity));
      return quantity > 0
        ? [{ account, order: { ...order, quantity }, since, state: 'missing' }]
        : [];
    });
}

/** Compares the stops with an account that was read from `startedAt` on. */
export function followStops(
  stops: readonly DayStop[],
  holdings: Holdings,
  account: AccountName,
  { startedAt, now }: { startedAt: number; now: number },
): (DayStop | MissingExit)[] {
  const { openOrders } = holdings;
  const listed = openOrders
    .filter((order) => order.tif === 'DAY' && isStopOrder(order))
    .map((stop): DayStop => {
      const { parentId, remaining, outsideRth, orderTime } = stop;
      const order = describeStop({ ...stop, quantity: remaining, entryId: parentId });
      const known = stops.find((one) => one.order.orderId === stop.orderId);
      const entry = openOrders.find(({ orderId }) => orderId === parentId);
      return {
        account,
        order,
        since: known?.since ?? now,
        state: 'working',
        endsAt: known?.endsAt ?? findDayEnd(toMilliseconds(orderTime) ?? now, outsideRth),
        held: countHeld(order, holdings),
        opening: Math.min(remaining, entry?.remaining ?? 0),
      };
    });
  const unlisted = stops.filter(({ order }) =>
    openOrders.every(({ orderId }) => orderId !== order.orderId),
  );
  // Others have filled, or were cancelled.
  const isNewer = ({ since }: DayStop) => since >= startedAt;
  const ended = unlisted.filter((stop) => !isNewer(stop) && now >= stop.endsAt);
  return [...listed, ...unlisted.filter(isNewer), ...endWithDay(ended, holdings, now)];
}
