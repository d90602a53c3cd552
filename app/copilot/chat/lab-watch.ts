/**
 * Deletes new lab strategies that an agent saved through the lab's API, since they must be created
 * with the `create_strategy_draft` tool. The prompt contains a lab URL with the turn's key, so
 * strategies saved by others aren't affected.
 */
import type { RequestHandler } from 'express';
import { createLogger } from '../../platform/logger';
import { deletePythonStrategy, listPythonStrategies } from '../../python_strategy_lab';
import { errorMessage } from '../../shared/errors';
import type { PythonStrategyReply } from '../../shared/python-strategies';

const logger = createLogger('WatchlistCopilot');

/** Matches the URLs from `buildTurnLabUrl`. */
const turnLabPath = /^\/api\/watchlist-copilot\/turns\/(\w+)(\/python-strategies(?:[/?].*)?)$/;

interface Turn {
  /** Ids that existed before the turn, or that others have saved or deployed since. */
  foreignIds: Set<string>;
  /** Ids created by the turn's agent. */
  createdIds: Set<string>;
}

export type LabWatch = ReturnType<typeof createLabWatch>;

export function createLabWatch() {
  const turns = new Map<string, Turn>();

  /** Middleware that rewrites a turn's lab URL to the regular lab routes. */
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

  /** Callers must call `end`, even if the turn fails. */
  function beginTurn(turnKey: string) {
    const foreignIds = new Set<string>();
    const createdIds = new Set<string>();
    try {
      for (const { id } of listPythonStrategies()) foreignIds.add(id);
      turns.set(turnKey, { foreignIds, createdIds });
    } catch (error) {
      // The chat works without the lab. Strategies saved in this turn aren't tracked or deleted.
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
