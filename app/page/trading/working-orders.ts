import type { BrokerOrder } from '../../shared/broker-records';
import type { OrderType } from '../../shared/manual-orders';
import { roundOrderPrice } from './order-prices';
import type { OrderEditRequest } from './types';

/** In these an order may still trade, also while it is only on its way in or out. */
const workingStatuses = [
  'submitted',
  'presubmitted',
  'new',
  'accepted',
  'held',
  'partiallyfilled',
  'pendingnew',
  'acceptedforbidding',
  'pendingreplace',
  'replaced',
  'pendingsubmit',
  'pendingcancel',
];

export const isWorking = ({ status }: BrokerOrder) =>
  workingStatuses.includes(status.toLowerCase());

/** What a broker's order type is on the ticket. Types that it doesn't have move by their limit. */
export function readOrderType(words: string): OrderType {
  const type = words.toUpperCase();
  if (type === 'MKT') return 'market';
  return /STP|STOP/.test(type) ? 'stop' : 'limit';
}

/** The price by which the user moves an order: a stop's trigger, else the limit. 0 without one. */
export function movablePriceOf({ orderType, lmtPrice, auxPrice }: BrokerOrder): number {
  const isStop = readOrderType(orderType) === 'stop';
  return (isStop ? auxPrice || lmtPrice : lmtPrice || auxPrice) || 0;
}

/** Hands an order to the ticket, at the price that it has or at another. */
export function toEditRequest(
  order: BrokerOrder,
  newPrice = movablePriceOf(order),
): OrderEditRequest {
  const { orderId, symbol, action, orderType, totalQuantity: quantity } = order;
  const prices = { newPrice: roundOrderPrice(newPrice), originalPrice: movablePriceOf(order) };
  return { orderId, symbol, action, orderType, quantity, ...prices };
}
