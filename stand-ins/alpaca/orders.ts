import { randomUUID } from 'node:crypto';

export type OrderStatus =
  /** Waits for the market to open. */
  | 'accepted'
  | 'pending_new'
  | 'new'
  /** A leg that waits for its parent, or a stop that waits beside a working limit. */
  | 'held'
  | 'partially_filled'
  /** Works on another day, or is held up at the exchange. */
  | 'done_for_day'
  | 'stopped'
  | 'suspended'
  | 'pending_cancel'
  | 'pending_replace'
  | 'filled'
  /** Filled, with its settlement to come. */
  | 'calculated'
  | 'canceled'
  | 'expired'
  | 'replaced'
  | 'rejected';

const endStatuses: OrderStatus[] = [
  ...(['filled', 'calculated', 'canceled', 'expired', 'replaced', 'rejected'] as const),
];

export type Side = 'buy' | 'sell';
export type OrderType = 'market' | 'limit' | 'stop' | 'stop_limit';
export type TimeInForce = 'day' | 'gtc' | 'opg' | 'cls' | 'ioc' | 'fok';

/** The fields of an order request. */
export interface OrderTerms {
  symbol: string;
  /** Of an order by amount, what the amount buys at the present price. */
  quantity: number;
  /** In dollars; null for an order by quantity. */
  notional: number | null;
  side: Side;
  type: OrderType;
  timeInForce: TimeInForce;
  limitPrice: number | null;
  stopPrice: number | null;
  extendedHours: boolean;
  clientOrderId: string;
}

export interface Order extends OrderTerms {
  id: string;
  orderClass: 'simple' | 'bracket' | 'oto';
  status: OrderStatus;
  filled: number;
  /** Total cost of the filled part. */
  filledValue: number;
  /** The stop has triggered: the order is now a market or limit order. */
  triggered: boolean;
  submittedAt: number;
  updatedAt: number;
  /** When a requested change or cancellation takes effect. Until then the order goes on trading. */
  confirmedAt: number;
  filledAt: number | null;
  canceledAt: number | null;
  expiredAt: number | null;
  replacedAt: number | null;
  replacedBy: string | null;
  replaces: string | null;
  parent: Order | null;
  /** Take-profit and stop-loss. When one fills, the other is cancelled. */
  legs: Order[];
}

/** A part of an order that has traded. */
export interface Fill {
  order: Order;
  quantity: number;
  price: number;
  time: number;
}

export function createOrder(terms: OrderTerms, now: number, parent: Order | null = null): Order {
  return {
    ...terms,
    id: randomUUID(),
    orderClass: parent?.orderClass ?? 'simple',
    status: parent ? 'held' : 'pending_new',
    filled: 0,
    filledValue: 0,
    triggered: false,
    submittedAt: now,
    updatedAt: now,
    confirmedAt: now,
    filledAt: null,
    canceledAt: null,
    expiredAt: null,
    replacedAt: null,
    replacedBy: null,
    replaces: null,
    parent,
    legs: [],
  };
}

export function isOpen({ status }: Order): boolean {
  return !endStatuses.includes(status);
}

/** Alpaca counts shares to 9 decimals. */
export const roundShares = (shares: number) => Number(shares.toFixed(9));

export function remainingOf({ quantity, filled }: Order): number {
  return roundShares(quantity - filled);
}

const writeTime = (time: number | null) => (time === null ? null : new Date(time).toISOString());
const writeNumber = (value: number | null) => (value === null ? null : String(value));

/** In the API's format, with all numbers as strings. */
export function writeOrder(order: Order, nested: boolean): Record<string, unknown> {
  const averagePrice = order.filled ? Number((order.filledValue / order.filled).toFixed(4)) : null;
  return {
    id: order.id,
    client_order_id: order.clientOrderId,
    created_at: writeTime(order.submittedAt),
    updated_at: writeTime(order.updatedAt),
    submitted_at: writeTime(order.submittedAt),
    filled_at: writeTime(order.filledAt),
    expired_at: writeTime(order.expiredAt),
    canceled_at: writeTime(order.canceledAt),
    failed_at: writeTime(order.status === 'rejected' ? order.updatedAt : null),
    replaced_at: writeTime(order.replacedAt),
    replaced_by: order.replacedBy,
    replaces: order.replaces,
    symbol: order.symbol,
    asset_class: 'us_equity',
    notional: writeNumber(order.notional),
    qty: order.notional === null ? String(order.quantity) : null,
    filled_qty: String(order.filled),
    filled_avg_price: writeNumber(averagePrice),
    order_class: order.orderClass,
    order_type: order.type,
    type: order.type,
    side: order.side,
    time_in_force: order.timeInForce,
    limit_price: writeNumber(order.limitPrice),
    stop_price: writeNumber(order.stopPrice),
    status: order.status,
    extended_hours: order.extendedHours,
    legs: nested && order.legs.length > 0 ? order.legs.map((leg) => writeOrder(leg, true)) : null,
  };
}
