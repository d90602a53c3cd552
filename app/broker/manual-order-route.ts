import type { Express } from 'express';
import { createLogger } from '../platform/logger';
import type { BrokerSubmitResult } from '../shared/broker-records';
import { AppError, errorMessage } from '../shared/errors';
import type {
  ManualOrderPayload,
  ManualOrderReply,
  ManualOrderSummary,
} from '../shared/manual-orders';
import { buildManualOrderRequest } from './manual-order';
import type { BrokerRouteContext } from './route-context';

const logger = createLogger('ManualOrder');

/** Prices reported by the broker take precedence over the requested ones. */
function buildReply(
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

function toRoutingFailure(error: unknown): AppError {
  // A rejection's message is enough; only unexpected errors are logged with their stack.
  logger.error('Failed to route order:', error instanceof AppError ? error.message : error);
  return new AppError(errorMessage(error, 'Unable to route order.'), {
    httpStatus: 502,
    details: error instanceof AppError ? error.details : undefined,
    cause: error,
  });
}

/** Validates an order and routes it to its broker. */
export function registerManualOrderRoute(
  application: Express,
  { router, push, now }: BrokerRouteContext,
): void {
  application.post('/api/manual-orders', async (request, reply) => {
    const body = (request.body ?? {}) as Record<string, unknown>;
    const { payload, summary } = buildManualOrderRequest(body, now());
    logger.info('Payload prepared:', JSON.stringify(payload));
    const result = await router
      .submitOrder(payload, { broker: body['broker'] })
      .catch((error: unknown) => {
        throw toRoutingFailure(error);
      })
      // Also after a failure: an order whose response was lost may still be open at the broker.
      .finally(() => push.schedule());
    const { side, quantity, symbol, orderType } = payload;
    const order = `${side.toUpperCase()} ${quantity} ${symbol} (${orderType})`;
    logger.info(`Routed ${order} via ${result.brokerLabel}`);
    logger.info('Router response:', JSON.stringify(result));
    reply.json(buildReply(payload, summary, result));
  });
}
