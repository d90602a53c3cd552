import type { Express } from 'express';
import { createLogger } from '../platform/logger';
import { AppError, outcomeOf, toApiErrorReply } from '../shared/errors';
import { buildManualOrderRequest } from './manual-order';
import { buildManualOrderReply } from './manual-order-reply';
import type { BrokerPush } from './push';
import type { BrokerRouter } from './router';

const logger = createLogger('ManualOrder');

/** Validates an order and routes it to its broker. */
export function registerManualOrderRoute(
  application: Express,
  { router, push, now = Date.now }: { router: BrokerRouter; push: BrokerPush; now?: () => number },
): void {
  application.post('/api/manual-orders', async (request, reply) => {
    const body = (request.body ?? {}) as Record<string, unknown>;
    const { payload, summary } = buildManualOrderRequest(body, now(), router.findPrice);
    logger.info('Payload prepared:', JSON.stringify(payload));
    const choice = { broker: body['broker'], account: body['account'] };
    try {
      const result = await router
        .submitOrder(payload, choice, { closesOnly: body['closesOnly'] === true })
        // Also after a failure: an order whose response was lost may still be open at the broker.
        .finally(() => push.schedule());
      const { side, quantity, symbol, orderType } = payload;
      const order = `${side.toUpperCase()} ${quantity} ${symbol} (${orderType})`;
      logger.info(`Routed ${order} via ${result.brokerLabel}`);
      logger.info('Router response:', JSON.stringify(result));
      reply.json(buildManualOrderReply(payload, summary, result));
    } catch (error) {
      // A refusal of an order is logged, too, whatever its reason.
      logger.error('Failed to route order:', error instanceof AppError ? error.message : error);
      const failure = toApiErrorReply(error, 'Unable to route order.');
      reply.status(502).json({ ...failure, outcome: outcomeOf(error) });
    }
  });
}
