import type {
  BrokerMeta,
  BrokerOrder,
  BrokerSubmitResult,
  SubmittedOrder,
} from '../shared/broker-records';
import type { ManualOrderPayload } from '../shared/manual-orders';

function toSubmittedOrder(order: BrokerOrder): SubmittedOrder {
  const { orderId, brokerOrderId, status, orderType, action } = order;
  const { lmtPrice, auxPrice, role, filled, avgFillPrice } = order;
  return {
    orderId,
    brokerOrderId,
    status,
    type: orderType,
    action,
    lmtPrice,
    auxPrice,
    role,
    transmit: true,
    filled,
    avgFillPrice,
  };
}

/** Returns the submitted terms of an order and the broker orders created from it. */
export function describeSubmission(
  payload: ManualOrderPayload,
  orders: BrokerOrder[],
  meta: BrokerMeta,
): BrokerSubmitResult {
  return {
    success: true,
    symbol: payload.symbol,
    orders: orders.map(toSubmittedOrder),
    entryLimitPrice: payload.limitPrice,
    capturedPrice: payload.capturedPrice,
    lockCapturedPrice: payload.lockCapturedPrice,
    quoteBid: null,
    quoteAsk: null,
    takeProfitPrice: payload.takeProfitPrice,
    stopLossTriggerPrice: payload.stopLossTriggerPrice,
    stopLossLimitPrice: payload.stopLossLimitPrice,
    stopLossQuantity: payload.stopLossQuantity,
    tif: payload.tif,
    outsideRth: payload.outsideRth,
    ...meta,
  };
}
