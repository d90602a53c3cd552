/**
 * A new lab strategy must come from the `create_strategy_draft` tool. This removes one that an agent
 * saved through the lab's route instead, but only when it can't be anyone else's.
 */
import type { RequestHandler } from 'express';
import { createLogger } from '../../platform/logger';
import { deletePythonStrategy } from '../../python_strategy_lab';
import { errorMessage } from '../../shared/errors';
import type { PythonStrategyReply } from '../../shared/python-strategies';
import { detectWatchlistStrategyLabResult, snapshotWatchlistStrategyLabMetas } from './lab-changes';

const logger = createLogger('WatchlistCopilot');

interface Turn {
  /** Ids first saved during the turn, not by the page, and untouched by the page since. */
  agentCreations: Set<string>;
  /** With two agents at work, nobody knows whose a strategy is. */
  overlapped: boolean;
}

export type LabWatch = ReturnType<typeof createLabWatch>;

export function createLabWatch() {
  const turns = new Set<Turn>();

  /** Middleware for the lab's save and deploy routes. */
  const observeSaves: RequestHandler = (request, reply, next) => {
    if (turns.size === 0) return next();
    // A browser sends an Origin with every POST; an agent's command-line client doesn't.
    const isFromPage = request.headers.origin !== undefined;
    const known = snapshotWatchlistStrategyLabMetas();
    // Only the reply says which id a save got.
    const sendJson = reply.json.bind(reply);
    reply.json = (body: Partial<PythonStrategyReply>) => {
      const id = body.strategy?.id;
      for (const { agentCreations } of turns) {
        if (id && isFromPage) agentCreations.delete(id);
        else if (id && !known.has(id)) agentCreations.add(id);
      }
      return sendJson(body);
    };
    next();
  };

  /** Call `end` however the turn ends. */
  function beginTurn() {
    const startedAt = Date.now();
    const before = snapshotWatchlistStrategyLabMetas();
    const turn: Turn = { agentCreations: new Set(), overlapped: turns.size > 0 };
    for (const other of turns) other.overlapped = true;
    turns.add(turn);

    return {
      removeDirectCreation(): void {
        if (turn.overlapped) return;
        const found = detectWatchlistStrategyLabResult(before, startedAt);
        if (found?.change !== 'created' || !turn.agentCreations.has(found.strategy.id)) return;
        try {
          deletePythonStrategy(found.strategy.id);
        } catch (error) {
          const reason = errorMessage(error, found.strategy.id);
          logger.warn('Failed to remove direct Strategy Lab creation:', reason);
        }
      },
      end: () => void turns.delete(turn),
    };
  }

  return { observeSaves, beginTurn };
}
