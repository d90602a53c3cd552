import type { Express } from 'express';
import { createLogger } from '../platform/logger';
import { AppError, outcomeOf, toApiErrorReply } from '../shared/errors';
import { closeByHand, type ExitTools } from './exits/close-position';
import { buildManualOrderRequest, withoutExits } from './manual-order';
import { buildManualOrderResponse } from './manual-order-reply';
import type { BrokerPush } from './push';
import type { BrokerRouter } from './router';

const logger = createLogger('ManualOrder');

/** Validates an order and routes it to its broker. */
export function registerManualOrderRoute(
  application: Express,
  { router, push, ...tools }: { router: BrokerRouter; push: BrokerPush } & ExitTools,
): void {
  application.post('/api/manual-orders', async (request, reply) => {
    const body = (request.body ?? {}) as Record<string, unknown>;
    const closesOnly = body['closesOnly'] === true;
    const terms = closesOnly ? { ...body, ...withoutExits } : body;
    const order = buildManualOrderRequest(terms, tools.now(), router.findPrice);
    const { payload, summary } = order;
    logger.info('Payload prepared:', JSON.stringify(payload));
    const choice = { broker: body['broker'], account: body['account'] };
    try {
      const sent = closesOnly
        ? router.takeTurn(payload.symbol, choice, (account) => closeByHand(account, order, tools))
        : router
            .submitOrder(payload, choice, tools.readSignals)
            .then((result) => buildManualOrderResponse(payload, summary, result));
      // Also after a failure: an order whose response was lost may still be open at the broker.
      const answer = await sent.finally(() => push.schedule());
      const { side, quantity, symbol, orderType } = answer.summary;
      const words = `${side.toUpperCase()} ${quantity} ${symbol} (${orderType})`;
      logger.info(`Routed ${words} via ${answer.brokerLabel}`);
      logger.info('Router response:', JSON.stringify(answer.brokerResponse));
      reply.json(answer);
    } catch (error) {
      // A refusal of an order is logged, too, whatever its reason.
      logger.error('Failed to route order:', error instanceof AppError ? error.message : error);
      const failure = toApiErrorReply(error, 'Unable to route order.');
      reply.status(502).json({ ...failure, outcome: outcomeOf(error) });
    }
  });
}
