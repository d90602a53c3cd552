/** Alpaca's orders in the words that all brokers share. */
import type {
  BrokerExecution,
  BrokerOrder,
  OrderAction,
  OrderRole,
} from '../../../shared/broker-records';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import type { AlpacaOrder } from './records';

const orderTypes: Record<string, string> = {
  market: 'MKT',
  limit: 'LMT',
  stop_limit: 'STP LMT',
  stop: 'STP',
};

/** `partially_filled` reads `PartiallyFilled`. */
function titleStatus(status: string): string {
  return status
    .split(/[_\-\s]+/)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase())
    .join('');
}

function convertOrder(order: AlpacaOrder, role: OrderRole, parentId: string | null): BrokerOrder {
  const total = toFiniteNumberOrNull(order.qty) ?? toFiniteNumberOrNull(order.notional) ?? 0;
  const filled = toFiniteNumberOrNull(order.filled_qty) ?? 0;
  const type = order.type ?? '';
  const orderClass = order.order_class;
  return {
    orderId: order.id,
    brokerOrderId: order.id,
    clientOrderId: order.client_order_id ?? null,
    symbol: (order.symbol ?? '').toUpperCase(),
    action: (order.side ?? '').toUpperCase() as OrderAction,
    orderType: orderTypes[type] ?? type.toUpperCase(),
    totalQuantity: total,
    lmtPrice: toFiniteNumberOrNull(order.limit_price),
    auxPrice: toFiniteNumberOrNull(order.stop_price),
    status: titleStatus(order.status ?? '') || 'Unknown',
    filled,
    remaining: Math.max(total - filled, 0),
    avgFillPrice: toFiniteNumberOrNull(order.filled_avg_price),
    parentId,
    tif: (order.time_in_force ?? 'day').toUpperCase(),
    outsideRth: order.extended_hours ?? false,
    permId: null,
    orderRef: order.client_order_id ?? null,
    execTime: order.filled_at ?? null,
    orderTime: order.submitted_at ?? order.created_at ?? null,
    orderClass: orderClass === 'bracket' || orderClass === 'oto' ? orderClass : null,
    role,
  };
}

/** The order, then its exits. */
export function flattenOrder(order: AlpacaOrder): BrokerOrder[] {
  const legs = (order.legs ?? []).map((leg) => {
    const isStop = leg.type === 'stop' || leg.type === 'stop_limit';
    return convertOrder(leg, isStop ? 'stop-loss' : 'take-profit', order.id);
  });
  return [convertOrder(order, 'parent', null), ...legs];
}

/**
 * An exit is held while its order or the other exit works, and guards the position all the same. A
 * replaced order is over: its successor is listed too.
 */
const openStatuses = [
  'New',
  'Accepted',
  'PendingNew',
  'AcceptedForBidding',
  'PartiallyFilled',
  'Held',
  'PendingReplace',
  'PendingCancel',
];

export const isOpen = ({ status }: BrokerOrder): boolean => openStatuses.includes(status);
export const isFilled = ({ status }: BrokerOrder): boolean => status === 'Filled';

/**
 * An order's fills so far as one, at their average price; null when nothing was filled. `now`
 * stands in for a missing time. A bracket's exit goes by the reference of its entry.
 */
export function toExecution(
  order: AlpacaOrder,
  now: string,
  entry: AlpacaOrder | undefined,
): BrokerExecution | null {
  const converted = convertOrder(order, 'parent', null);
  const { filled, avgFillPrice } = converted;
  // The fills of a replaced order pass to its successor.
  if (order.status === 'replaced' || filled <= 0) return null;
  return {
    execId: order.id,
    orderId: order.id,
    symbol: converted.symbol,
    action: converted.action,
    quantity: filled,
    price: avgFillPrice ?? 0,
    avgPrice: avgFillPrice ?? 0,
    cumQty: filled,
    execTime: order.filled_at ?? order.canceled_at ?? order.expired_at ?? order.updated_at ?? now,
    commission: null,
    realizedPnL: null,
    orderRef: entry?.client_order_id ?? converted.orderRef,
  };
}
