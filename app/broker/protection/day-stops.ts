/** Follows the stop-losses that are limited to a day, as all are at Interactive Brokers and Alpaca. */
import type {
  AccountName,
  BrokerOrder,
  BrokerPosition,
  BrokerSubmitResult,
  RefusedOrder,
} from '../../shared/broker-records';
import { addDays } from '../../shared/calendar-dates';
import { isStopOrder } from '../../shared/exit-cover';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { etDateOf, etToInstant } from '../../shared/market-time';
import { isRecent } from '../../shared/recency';
import { judgeSubmission } from '../../shared/submitted-orders';
import { canonicalSymbol, isSameSymbol } from '../../shared/symbols';
import { toMilliseconds } from '../../shared/value-readers';
import { nextTradingDay, regularCloseOn, sessionMinutes } from '../../shared/trading-calendar';
import { SETTLING_MS, type DayStop, type MissingExit } from './records';

const EXTENDED_MINUTES = sessionMinutes.extendedClose - sessionMinutes.regularClose;

/** An account as it was last read. */
export interface AccountView {
  account: AccountName;
  /** Null while unknown. */
  positions: readonly BrokerPosition[] | null;
  now: number;
}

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

function countHeld({ symbol, action }: Terms, positions: readonly BrokerPosition[]): number {
  const position = positions.find((one) => isSameSymbol(one.symbol, symbol))?.position ?? 0;
  return Math.max(0, action === 'SELL' ? position : -position);
}

/** Returns when the day of an order ends: after the close, that is the next one. */
function findDayEnd(placedAt: number, outsideRth: boolean): number {
  for (let date = etDateOf(placedAt)!; ; date = addDays(date, 1)) {
    date = nextTradingDay(date);
    const minutes = regularCloseOn(date) + (outsideRth ? EXTENDED_MINUTES : 0);
    const end = etToInstant(date)! + minutes * 60_000;
    if (end > placedAt) return end;
  }
}

const toMissing = ({ account, order }: DayStop, since: number): MissingExit => ({
  account,
  order,
  since,
  state: 'missing',
});

/**
 * Returns the stop-loss of an order that was sent at that time: perhaps nobody looks before its day
 * ends. The broker's answer may have come after that, once the computer was awake again.
 */
export function findSubmittedStop(
  { symbol, quantity, tif, outsideRth }: ManualOrderPayload,
  result: BrokerSubmitResult,
  { account, positions, now }: AccountView,
  sentAt: number,
): DayStop | null {
  const { orders, stopLossQuantity } = result;
  const { parent, isRefused, filled } = judgeSubmission(result);
  const leg = orders.find(({ role }) => role === 'stop-loss');
  const stop = leg ?? parent;
  if (tif !== 'DAY' || isRefused || !stop || !isStopOrder({ orderType: stop.type })) return null;
  const size = leg ? (stopLossQuantity ?? quantity) : quantity;
  const entryId = leg ? parent?.orderId : null;
  const order = describeStop({ ...stop, symbol, quantity: size, entryId });
  return {
    account,
    order,
    since: now,
    state: 'working',
    answeredAt: now,
    endsAt: findDayEnd(sentAt, outsideRth),
    ...(leg && filled === 0 && { heldBefore: positions && countHeld(order, positions) }),
  };
}

/** Compares the stops with the account's open orders. Those that have ended with their day are missing. */
export function followStops(
  stops: readonly DayStop[],
  openOrders: readonly BrokerOrder[],
  { account, positions, now }: AccountView,
): (DayStop | MissingExit)[] {
  const listed = openOrders
    .filter((order) => order.tif === 'DAY' && isStopOrder(order))
    .map((stop): DayStop => {
      const order = describeStop({ ...stop, quantity: stop.remaining, entryId: stop.parentId });
      const known = stops.find((one) => one.order.orderId === stop.orderId);
      // The positions were read before the orders, so they hold nothing of an unfilled entry.
      const held = positions ? countHeld(order, positions) : (known?.heldBefore ?? null);
      return {
        account,
        order,
        since: known?.since ?? now,
        state: 'working',
        endsAt: known?.endsAt ?? findDayEnd(toMilliseconds(stop.orderTime) ?? now, stop.outsideRth),
        ...(positions && { held: countHeld(order, positions) }),
        ...(openOrders.some((entry) => entry.orderId === stop.parentId && entry.filled === 0) && {
          heldBefore: held,
        }),
      };
    });
  /** By symbol: the shares that have been sold since the stops were listed. */
  const sold = new Map<string, number>();
  function endWithDay(stop: DayStop): MissingExit[] {
    const { order, held } = stop;
    const key = canonicalSymbol(order.symbol);
    const left = sold.get(key) ?? Math.max(0, (held ?? 0) - countHeld(order, positions ?? []));
    const filled = positions ? Math.min(left, order.quantity) : 0;
    sold.set(key, left - filled);
    const quantity = order.quantity - filled;
    return quantity > 0 ? [toMissing({ ...stop, order: { ...order, quantity } }, now)] : [];
  }
  const unlisted = stops
    .filter(({ order }) => openOrders.every(({ orderId }) => orderId !== order.orderId))
    .flatMap((stop): (DayStop | MissingExit)[] => {
      const { endsAt, answeredAt = -Infinity } = stop;
      // It has filled or was cancelled, unless the orders were read before it was placed.
      if (now < endsAt) return isRecent(answeredAt, SETTLING_MS, now) ? [stop] : [];
      // If its entry was unfilled, the positions will tell whether there is anything to protect.
      return stop.heldBefore === undefined ? endWithDay(stop) : [stop];
    });
  return [...listed, ...unlisted];
}

/**
 * Takes the account's new positions. A stop whose entry was unfilled when it was last seen is missing,
 * once its day is over, for the shares that have come since. `isAwaited`: the entry is still open.
 */
export function compareStop(
  stop: DayStop,
  positions: readonly BrokerPosition[],
  isAwaited: boolean,
  now: number,
): (DayStop | MissingExit)[] {
  const { order, heldBefore, endsAt } = stop;
  if (heldBefore === undefined) return [stop];
  const held = countHeld(order, positions);
  // The positions may not show the day's last fills yet.
  if (now < endsAt + SETTLING_MS) return [{ ...stop, heldBefore: heldBefore ?? held }];
  const bare = Math.min(order.quantity, held - (heldBefore ?? 0));
  // The rest of the entry may still fill.
  const quantity = isAwaited ? order.quantity : bare;
  if (bare > 0) return [toMissing({ ...stop, order: { ...order, quantity } }, now)];
  if (isAwaited) return [{ ...stop, awaitsEntry: true }];
  return stop.awaitsEntry ? [{ ...stop, awaitsEntry: undefined, endsAt: now }] : [];
}
