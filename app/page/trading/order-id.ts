import type { OrderId } from '../../shared/broker-records';

/** Shortens an order id for display: the first part of Alpaca's 36-character ids is enough. */
export const writeOrderId = (id: OrderId) =>
  String(id).replace(/^([\da-f]{8})(-[\da-f]{4}){3}-[\da-f]{12}$/i, '$1');
