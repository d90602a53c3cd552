/**
 * What an agent may do in the Strategy Lab: the prompt contains a lab URL with the turn's key, which
 * lets it read, backtest, evaluate once, and save new strategies. Those are deleted after the turn,
 * since lasting ones are created with the `create_strategy_draft` tool. Strategies of others aren't
 * affected.
 */
import type { Request, RequestHandler } from 'express';
import { createLogger } from '../../platform/logger';
import { deletePythonStrategy, listPythonStrategies, slugifyName } from '../../python_strategy_lab';
import { AppError, errorMessage } from '../../shared/errors';
import type { PythonStrategyReply } from '../../shared/python-strategies';
import { readRecord, readText } from '../../shared/value-readers';

const logger = createLogger('WatchlistCopilot');

/** Matches the URLs from `buildTurnLabUrl`. */
const turnLabPath = /^\/api\/watchlist-copilot\/turns\/(\w+)\/python-strategies([/?].*)?$/;
const evaluationPath = /^\/(backtest-adhoc|[\w-]+\/(backtest|run-once))$/;

const REFUSAL =
  'An agent can only read, backtest, evaluate and save new strategies here. To start or stop one, call deploy_strategy or undeploy_strategy: the user confirms it. To revise one, call create_strategy_draft with its id.';

interface Turn {
  /** Ids that existed before the turn, or that others have saved or deployed since. */
  foreignIds: Set<string>;
  /** Ids created by the turn's agent. */
  createdIds: Set<string>;
}

export type LabWatch = ReturnType<typeof createLabWatch>;

export function createLabWatch() {
  const turns = new Map<string, Turn>();

  /** Whether the request saves a strategy that is new or was created by the same agent. */
  function savesOwnStrategy(turnKey: string, body: unknown): boolean {
    const turn = turns.get(turnKey);
    const { id, name } = readRecord(body);
    const savedId = readText(id) || slugifyName(readText(name));
    return turn !== undefined && !turn.foreignIds.has(savedId);
  }

  function isAllowed({ method, body }: Request, turnKey: string, path: string): boolean {
    if (method === 'GET') return true;
    if (method !== 'POST') return false;
    return evaluationPath.test(path) || (path === '' && savesOwnStrategy(turnKey, body));
  }

  /** Middleware that forwards a turn's lab URL to the regular lab routes, if the agent may call it. */
  const identifyTurn: RequestHandler = (request, reply, next) => {
    const [url, turnKey = '', rest = ''] = turnLabPath.exec(request.url) ?? [];
    if (url) {
      const [path = ''] = rest.split('?');
      if (!isAllowed(request, turnKey, path.replace(/\/$/, ''))) {
        throw new AppError(REFUSAL, { httpStatus: 403 });
      }
      reply.locals['turnKey'] = turnKey;
      request.url = `/api/python-strategies${rest}`;
    }
    next();
  };

  /** Middleware for the lab's save and deploy routes. */
  const observeSaves: RequestHandler = (_request, reply, next) => {
    // The id of a saved strategy is only known from the reply.
    const sendJson = reply.json.bind(reply);
    reply.json = (body: Partial<PythonStrategyReply>) => {
      const id = body.strategy?.id;
      for (const [turnKey, { foreignIds, createdIds }] of id ? turns : []) {
        if (turnKey !== reply.locals['turnKey']) foreignIds.add(id!);
        else if (!foreignIds.has(id!)) createdIds.add(id!);
      }
      return sendJson(body);
    };
    next();
  };

  function endTurn(turnKey: string): void {
    const { foreignIds, createdIds } = turns.get(turnKey) ?? {};
    turns.delete(turnKey);
    for (const id of createdIds ?? []) {
      if (foreignIds?.has(id)) continue;
      try {
        deletePythonStrategy(id);
      } catch (error) {
        const reason = errorMessage(error, id);
        logger.warn('Failed to remove direct Strategy Lab creation:', reason);
      }
    }
  }

  /**
   * Returns the function that ends the turn, to be called even if the agent fails, and before its
   * tool calls run: a leftover strategy would take the name of the one that they save.
   */
  function beginTurn(turnKey: string): () => void {
    try {
      const foreignIds = new Set(listPythonStrategies().map(({ id }) => id));
      turns.set(turnKey, { foreignIds, createdIds: new Set() });
    } catch (error) {
      // The chat works without the lab.
      logger.warn('Failed to list the Strategy Lab:', errorMessage(error, 'unknown reason'));
    }
    return () => endTurn(turnKey);
  }

  return { identifyTurn, observeSaves, beginTurn };
}
