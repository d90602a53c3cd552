import type { Express } from 'express';
import { signalOfDisconnect } from '../../platform/http-application';
import { createLogger } from '../../platform/logger';
import { errorMessage, InvalidInputError } from '../../shared/errors';
import type { PositionExitReply, PositionExitRequest } from '../../shared/position-exits';
import type { StrategyExecutionRecord } from '../../shared/strategy-executions';
import { askAgain, settleExit } from '../../shared/strategy-outcomes';
import { isRecord, readRecord } from '../../shared/value-readers';
import { buildManualOrderRequest, withoutExits } from '../manual-order';
import type { BrokerPush } from '../push';
import type { BrokerRouter } from '../router';
import { closePosition, failUntouched, type ExitTools } from './close-position';
import type { PositionExit } from './plan-exit';

const logger = createLogger('PositionExits');

export function readExit(
  body: unknown,
  now: number,
): PositionExit & Pick<PositionExitRequest, 'account'> {
  const fields = readRecord(body);
  const { account, execution } = fields as unknown as PositionExitRequest;
  if (!isRecord(account)) throw new InvalidInputError('The account of the position is required.');
  const closesAll = fields['quantity'] == null;
  const terms = { ...fields, ...(closesAll && { quantity: 1 }), ...withoutExits };
  const order = buildManualOrderRequest(terms, now);
  return { ...order, quantity: closesAll ? null : order.payload.quantity, account, execution };
}

/** Logs for the next page what the last one didn't live to hear: its strategy may not ask again. */
async function logForNextPage(
  execution: StrategyExecutionRecord,
  answer: PositionExitReply,
  logExecution: ExitTools['logExecution'],
): Promise<void> {
  const outcome = settleExit(execution, answer);
  try {
    await logExecution(execution.isApproved && outcome.isRetried ? askAgain(outcome) : outcome);
  } catch (error) {
    logger.error("An exit's outcome is missing in the log:", errorMessage(error, 'unwritable'));
  }
}

/** Status 200 means that the reply tells what happened, whatever that was. */
export function registerPositionExitRoute(
  application: Express,
  { router, push, ...tools }: ExitTools & { router: BrokerRouter; push: BrokerPush },
): void {
  application.post('/api/position-exits', async (request, reply) => {
    const exit = readExit(request.body, tools.now());
    const isPageGone = signalOfDisconnect(reply);
    const answer: PositionExitReply = await router
      .takeTurn(exit.payload.symbol, { account: exit.account }, (account) =>
        closePosition(account, exit, tools),
      )
      .catch(failUntouched)
      .finally(() => push.schedule());
    const { side, symbol } = exit.payload;
    const summary = `${side.toUpperCase()} ${exit.quantity ?? 'all'} ${symbol}: ${answer.outcome}.`;
    const effects = `${answer.cancelledOrders.length} orders cancelled, stop-loss ${answer.stopLoss}.`;
    logger.info(summary, effects, answer.success ? '' : answer.error);
    if (isPageGone.aborted && exit.execution)
      await logForNextPage(exit.execution, answer, tools.logExecution);
    reply.json(answer);
  });
}
