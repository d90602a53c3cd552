import type { Express } from 'express';
import { createLogger } from '../../platform/logger';
import { InvalidInputError, toApiErrorReply } from '../../shared/errors';
import type { PositionExitReply, PositionExitRequest } from '../../shared/position-exits';
import { isRecord, readRecord } from '../../shared/value-readers';
import { buildManualOrderRequest } from '../manual-order';
import type { BrokerPush } from '../push';
import type { BrokerRouter } from '../router';
import { closePosition, type ExitTools } from './close-position';
import type { PositionExit } from './plan-exit';

const logger = createLogger('PositionExits');

export interface PositionExitOptions extends ExitTools {
  router: BrokerRouter;
  push: BrokerPush;
}

export function readExit(body: unknown, now: number): PositionExit {
  const fields = readRecord(body);
  const { account, execution } = fields as unknown as PositionExitRequest;
  if (!isRecord(account)) throw new InvalidInputError('The account of the position is required.');
  const closesAll = fields['quantity'] == null;
  const withoutExits = { enableTakeProfit: false, enableStopLoss: false };
  const terms = { ...fields, ...(closesAll && { quantity: 1 }), ...withoutExits };
  const order = buildManualOrderRequest(terms, now);
  return { ...order, quantity: closesAll ? null : order.payload.quantity, account, execution };
}

/** Status 200 means that the reply tells what happened, whatever that was. */
export function registerPositionExitRoute(
  application: Express,
  { router, push, ...tools }: PositionExitOptions,
): void {
  async function close(exit: PositionExit): Promise<PositionExitReply> {
    let hasStarted = false;
    try {
      return await router.takeTurn(exit.payload.symbol, {}, (account) => {
        hasStarted = true;
        return closePosition(account, exit, tools);
      });
    } catch (error) {
      if (hasStarted) throw error;
      return {
        ...toApiErrorReply(error, "The broker can't be reached."),
        outcome: 'notSent',
        cancelledOrders: [],
        stopLoss: 'kept',
        wasAnnounced: false,
      };
    }
  }

  application.post('/api/position-exits', async (request, reply) => {
    const exit = readExit(request.body, tools.now());
    const answer = await close(exit).finally(() => push.schedule());
    const { side, symbol } = exit.payload;
    const summary = `${side.toUpperCase()} ${exit.quantity ?? 'all'} ${symbol}: ${answer.outcome}.`;
    const effects = `${answer.cancelledOrders.length} orders cancelled, stop-loss ${answer.stopLoss}.`;
    logger.info(summary, effects, answer.success ? '' : answer.error);
    reply.json(answer);
  });
}
