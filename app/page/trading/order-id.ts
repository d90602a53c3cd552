import type { OrderId } from '../../shared/broker-records';

/** As people read it: of Alpaca's ids, 36 characters long, the first part says enough. */
export const writeOrderId = (id: OrderId) =>
  String(id).replace(/^([\da-f]{8})(-[\da-f]{4}){3}-[\da-f]{12}$/i, '$1');
