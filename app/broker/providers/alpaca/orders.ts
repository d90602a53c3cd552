/** Converts Alpaca's orders to the format that all brokers share. */
import type { BrokerOrder, OrderAction, RefusedOrder } from '../../../shared/broker-records';
import { toExitReference } from '../../../shared/exit-cover';
import { toFiniteNumberOrNull, toMilliseconds } from '../../../shared/value-readers';
import { describeAsset } from './instruments';
import { readReference } from './order-reference';
import type { AlpacaOrder } from './records';

/** An order with what only other orders tell about it. */
export interface LinkedOrder {
  order: AlpacaOrder;
  /** Of a bracket's leg. */
  entry: AlpacaOrder | null;
  /** What the order, or a leg's entry, was before all changes. It alone surely has our reference. */
  first: AlpacaOrder;
  /** The order whose place it has taken, or is to take. */
  replaced: AlpacaOrder | null;
}

function listLegs(order: AlpacaOrder): Pick<LinkedOrder, 'order' | 'entry'>[] {
  const legs = order.legs ?? [];
  // A multi-leg option order has no symbol or side of its own. Its legs count as orders.
  if (order.order_class === 'mleg' && legs.length > 0)
    return legs.map((leg) => ({ order: leg, entry: null }));
  return [{ order, entry: null }, ...legs.map((leg) => ({ order: leg, entry: order }))];
}

/** Returns the orders and their legs. */
export function linkOrders(orders: readonly AlpacaOrder[]): LinkedOrder[] {
  const listed = orders.flatMap(listLegs);
  const byId = new Map(listed.map((one) => [one.order.id, one]));
  const link = ({ order, entry }: (typeof listed)[number]): LinkedOrder => {
    const replaced = byId.get(order.replaces ?? '');
    const earlier = replaced && link(replaced);
    const first = entry ? link(byId.get(entry.id)!).first : (earlier?.first ?? order);
    // A leg's replacement may stand alone.
    return {
      order,
      entry: entry ?? earlier?.entry ?? null,
      first,
      replaced: replaced?.order ?? null,
    };
  };
  return listed.map(link);
}

const orderTypes: Record<string, string> = {
  market: 'MKT',
  limit: 'LMT',
  stop_limit: 'STP LMT',
  stop: 'STP',
};

/** Converts `partially_filled` to `PartiallyFilled`. */
function titleStatus(status: string): string {
  // A filled order whose settlement is still being calculated.
  if (status === 'calculated') return 'Filled';
  return status
    .split(/[_\-\s]+/)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase())
    .join('');
}

export const isStop = ({ type }: AlpacaOrder) => type === 'stop' || type === 'stop_limit';

export const countFilled = (order: AlpacaOrder): number =>
  toFiniteNumberOrNull(order.filled_qty) ?? 0;

export const countLeft = (order: AlpacaOrder): number => Number(order.qty) - countFilled(order);

/** `price` is the latest: it makes shares of the dollars that an order by amount is for. */
export function convertOrder(
  { order, entry, first }: LinkedOrder,
  price?: number | null,
): BrokerOrder {
  const notional = toFiniteNumberOrNull(order.notional);
  const filled = countFilled(order);
  const avgFillPrice = toFiniteNumberOrNull(order.filled_avg_price);
  const unspent = Math.max(0, (notional ?? 0) - filled * (avgFillPrice ?? 0));
  const estimate = filled + (price && isOpen(order) ? unspent / price : 0);
  const total = toFiniteNumberOrNull(order.qty) ?? estimate;
  const type = order.type ?? '';
  const orderClass = order.order_class;
  const reference = readReference(first.client_order_id ?? '') || null;
  const role = !entry ? 'parent' : isStop(order) ? 'stop-loss' : 'take-profit';
  return {
    orderId: order.id,
    brokerOrderId: order.id,
    clientOrderId: order.client_order_id ?? null,
    ...describeAsset(order.symbol ?? ''),
    action: (order.side ?? '').toUpperCase() as OrderAction,
    orderType: orderTypes[type] ?? type.toUpperCase(),
    totalQuantity: total,
    notional,
    lmtPrice: toFiniteNumberOrNull(order.limit_price),
    auxPrice: toFiniteNumberOrNull(order.stop_price),
    status: titleStatus(order.status || 'unknown'),
    filled,
    remaining: Math.max(total - filled, 0),
    avgFillPrice,
    parentId: entry?.id ?? null,
    tif: (order.time_in_force ?? 'day').toUpperCase(),
    outsideRth: order.extended_hours ?? false,
    permId: null,
    orderRef: reference && role !== 'parent' ? toExitReference(reference, role) : reference,
    execTime: isOpen(order) ? null : (order.filled_at ?? null),
    orderTime: order.submitted_at ?? order.created_at ?? null,
    orderClass: orderClass === 'bracket' || orderClass === 'oto' ? orderClass : null,
    role,
  };
}

/** Converts an order and its legs. */
export const flattenOrder = (order: AlpacaOrder): BrokerOrder[] =>
  linkOrders([order]).map((one) => convertOrder(one));

/** All others may still trade. An exit is `held` while its entry or the other exit works. */
const endedStatuses = ['filled', 'calculated', 'canceled', 'expired', 'replaced', 'rejected'];

export const isOpen = ({ status }: AlpacaOrder): boolean =>
  !endedStatuses.includes((status ?? '').toLowerCase());

/** When the order ended, else when it last changed. An order that still works may have `filled_at`. */
export function changedAt(order: AlpacaOrder): number {
  const { filled_at, canceled_at, expired_at, failed_at, replaced_at, updated_at } = order;
  const endedAt = filled_at ?? canceled_at ?? expired_at ?? failed_at ?? replaced_at;
  return toMilliseconds((isOpen(order) ? null : endedAt) ?? updated_at) ?? 0;
}

export function toRefusedOrder(order: BrokerOrder): RefusedOrder {
  const { orderId, action, totalQuantity: quantity, role, parentId: entryId } = order;
  return { orderId, ...describeAsset(order.symbol), action, quantity, role, entryId, reason: null };
}
