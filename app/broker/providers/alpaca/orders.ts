/** Converts Alpaca's orders to the format that all brokers share. */
import type {
  BrokerExecution,
  BrokerOrder,
  OrderAction,
  OrderRole,
  RefusedOrder,
} from '../../../shared/broker-records';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { describeAsset } from './instruments';
import { readReference } from './order-reference';
import type { AlpacaOrder } from './records';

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

function convertOrder(order: AlpacaOrder, role: OrderRole, parentId: string | null): BrokerOrder {
  const notional = toFiniteNumberOrNull(order.notional);
  const total = toFiniteNumberOrNull(order.qty) ?? notional ?? 0;
  const filled = toFiniteNumberOrNull(order.filled_qty) ?? 0;
  const type = order.type ?? '';
  const orderClass = order.order_class;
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
    avgFillPrice: toFiniteNumberOrNull(order.filled_avg_price),
    parentId,
    tif: (order.time_in_force ?? 'day').toUpperCase(),
    outsideRth: order.extended_hours ?? false,
    permId: null,
    orderRef: readReference(order.client_order_id ?? '') || null,
    execTime: isOpen(order) ? null : (order.filled_at ?? null),
    orderTime: order.submitted_at ?? order.created_at ?? null,
    orderClass: orderClass === 'bracket' || orderClass === 'oto' ? orderClass : null,
    role,
  };
}

/** A multi-leg option order has no symbol or side of its own. */
const isSpread = ({ order_class, legs }: AlpacaOrder) => order_class === 'mleg' && legs?.length;

/** Returns the order and its exits, or only the legs of an option spread. */
export function listOrderAndLegs(order: AlpacaOrder): AlpacaOrder[] {
  const legs = order.legs ?? [];
  return isSpread(order) ? legs : [order, ...legs];
}

/**
 * Like `listOrderAndLegs`, converted. The legs of an option spread count as orders, not as exits.
 */
export function flattenOrder(order: AlpacaOrder): BrokerOrder[] {
  if (isSpread(order)) {
    return listOrderAndLegs(order).map((leg) => convertOrder(leg, 'parent', null));
  }
  const legs = (order.legs ?? []).map((leg) => {
    const isStop = leg.type === 'stop' || leg.type === 'stop_limit';
    return convertOrder(leg, isStop ? 'stop-loss' : 'take-profit', order.id);
  });
  return [convertOrder(order, 'parent', null), ...legs];
}

/**
 * `held` is open: an exit is held while its entry or the other exit is working. `replaced` is
 * closed, since the replacement is listed too.
 */
const openStatuses = [
  'new',
  'accepted',
  'pendingnew',
  'acceptedforbidding',
  'partiallyfilled',
  'doneforday',
  'stopped',
  'suspended',
  'held',
  'pendingreplace',
  'pendingcancel',
];

/** Takes a status of Alpaca's or of ours. */
export const isOpen = ({ status }: { status?: string | null }): boolean =>
  openStatuses.includes((status ?? '').replaceAll('_', '').toLowerCase());
export const isFilled = ({ status }: BrokerOrder): boolean => status === 'Filled';

export function toRefusedOrder(order: BrokerOrder): RefusedOrder {
  const { orderId, action, totalQuantity: quantity, role, parentId: entryId } = order;
  return { orderId, ...describeAsset(order.symbol), action, quantity, role, entryId, reason: null };
}

/**
 * When the order was filled, cancelled, expired or replaced. Alpaca may also set these times for an
 * open order: a partly filled one can have `filled_at`.
 */
const endedAt = (order: AlpacaOrder) =>
  isOpen(order)
    ? null
    : (order.filled_at ?? order.canceled_at ?? order.expired_at ?? order.replaced_at);

/**
 * Combines an order's fills so far into one execution at their average price. Returns null when
 * nothing was filled. `now` replaces a missing time. A bracket's exit gets the reference of its
 * entry.
 */
export function toExecution(
  order: AlpacaOrder,
  now: string,
  entry: AlpacaOrder | undefined,
): BrokerExecution | null {
  const converted = convertOrder(order, 'parent', null);
  const { filled, avgFillPrice } = converted;
  if (filled <= 0) return null;
  return {
    execId: order.id,
    orderId: order.id,
    ...describeAsset(converted.symbol),
    action: converted.action,
    quantity: filled,
    price: avgFillPrice ?? 0,
    avgPrice: avgFillPrice ?? 0,
    cumQty: filled,
    execTime: endedAt(order) ?? order.updated_at ?? now,
    commission: null,
    realizedPnL: null,
    orderRef: readReference(entry?.client_order_id ?? '') || converted.orderRef,
  };
}
