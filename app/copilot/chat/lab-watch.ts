/**
 * A new lab strategy must come from the `create_strategy_draft` tool. This removes those that an agent
 * saved through the lab's routes instead. Its prompt names an address of the lab with the turn's key,
 * so nobody else's strategies are touched.
 */
import type { RequestHandler } from 'express';
import { createLogger } from '../../platform/logger';
import { deletePythonStrategy, listPythonStrategies } from '../../python_strategy_lab';
import { errorMessage } from '../../shared/errors';
import type { PythonStrategyReply } from '../../shared/python-strategies';

const logger = createLogger('WatchlistCopilot');

/** See `buildTurnLabUrl`. */
const turnLabPath = /^\/api\/watchlist-copilot\/turns\/(\w+)(\/python-strategies(?:[/?].*)?)$/;

interface Turn {
  /** Ids that existed before the turn, or that somebody else has saved or deployed since. */
  foreignIds: Set<string>;
  /** Ids that the turn's agent has created. */
  createdIds: Set<string>;
}

export type LabWatch = ReturnType<typeof createLabWatch>;

export function createLabWatch() {
  const turns = new Map<string, Turn>();

  /** Middleware that leads a turn's address to the lab's routes. */
  const identifyTurn: RequestHandler = (request, reply, next) => {
    const [, turnKey, labPath] = turnLabPath.exec(request.url) ?? [];
    if (labPath) {
      reply.locals['turnKey'] = turnKey;
      request.url = `/api${labPath}`;
    }
    next();
  };

  /** Middleware for the lab's save and deploy routes. */
  const observeSaves: RequestHandler = (_request, reply, next) => {
    // Only the reply says which id a save got.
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

  /** Call `end` however the turn ends. */
  function beginTurn(turnKey: string) {
    const foreignIds = new Set<string>();
    const createdIds = new Set<string>();
    try {
      for (const { id } of listPythonStrategies()) foreignIds.add(id);
      turns.set(turnKey, { foreignIds, createdIds });
    } catch (error) {
      // A chat doesn't depend on the lab. Nothing that is saved now is removed.
      logger.warn('Failed to list the Strategy Lab:', errorMessage(error, 'unknown reason'));
    }

    return {
      removeDirectCreations(): void {
        for (const id of createdIds) {
          if (foreignIds.has(id)) continue;
          try {
            deletePythonStrategy(id);
          } catch (error) {
            const reason = errorMessage(error, id);
            logger.warn('Failed to remove direct Strategy Lab creation:', reason);
          }
        }
      },
      end: () => void turns.delete(turnKey),
    };
  }

  return { identifyTurn, observeSaves, beginTurn };
}
