/**
 * The address of the Strategy Lab that the prompt names. There an agent may read, backtest and evaluate
 * once. Whatever lasts goes through its tools, whose effects the user sees.
 */
import type { RequestHandler } from 'express';
import { AppError } from '../../shared/errors';

const agentLabUrl = /^\/api\/watchlist-copilot\/python-strategies([/?].*)?$/;
const evaluationPath = /^\/(backtest-adhoc|[\w-]+\/(backtest|run-once))\/?$/;

const REFUSAL =
  'An agent can only read, backtest and evaluate here. To save or revise a strategy, call create_strategy_draft. To start or stop one, call deploy_strategy or undeploy_strategy: the user confirms it.';

/** Forwards an agent's request to the lab's own routes, if it is allowed. */
export const forwardAgentToLab: RequestHandler = (request, _reply, next) => {
  const [url, rest = ''] = agentLabUrl.exec(request.url) ?? [];
  if (url) {
    const isEvaluation = request.method === 'POST' && evaluationPath.test(rest.split('?')[0]!);
    if (request.method !== 'GET' && !isEvaluation) throw new AppError(REFUSAL, { httpStatus: 403 });
    request.url = `/api/python-strategies${rest}`;
  }
  next();
};
