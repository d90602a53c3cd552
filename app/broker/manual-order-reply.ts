import type { BrokerSubmitResult } from '../shared/broker-records';
import type {
  ManualOrderPayload,
  ManualOrderReply,
  ManualOrderSummary,
} from '../shared/manual-orders';

/** Prices reported by the broker take precedence over the requested ones. */
export function buildManualOrderResponse(
  payload: ManualOrderPayload,
  summary: ManualOrderSummary,
  result: BrokerSubmitResult,
): ManualOrderReply {
  const { symbol, side, orderType, quantity, tif, outsideRth } = payload;
  return {
    success: true,
    message: `Order routed to ${result.brokerLabel}`,
    orderRef: payload.orderRef,
    broker: result.broker,
    brokerLabel: result.brokerLabel,
    tradingMode: result.tradingMode,
    paper: result.paper,
    summary: {
      symbol,
      side,
      orderType,
      quantity,
      limitPrice: result.entryLimitPrice ?? payload.limitPrice,
      capturedPrice: summary.capturedPrice,
      lockCapturedPrice: summary.lockCapturedPrice,
      quoteBid: result.quoteBid ?? null,
      quoteAsk: result.quoteAsk ?? null,
      takeProfitPrice: result.takeProfitPrice ?? summary.takeProfitPrice,
      takeProfitEnabled: summary.takeProfitEnabled,
      stopLossTriggerPrice: result.stopLossTriggerPrice ?? summary.stopLossTriggerPrice,
      stopLossLimitPrice: result.stopLossLimitPrice ?? summary.stopLossLimitPrice,
      stopLossQuantity: result.stopLossQuantity ?? summary.stopLossQuantity,
      stopLossEnabled: summary.stopLossEnabled,
      tif,
      outsideRth,
    },
    brokerResponse: result,
  };
}
