import { codedText } from '../shared/coded-texts';
import { NotSentError } from '../shared/errors';

/** After this time the order's price is stale, and its sender has stopped waiting. */
const MAX_WAIT_MS = 20_000;

/**
 * Runs the tasks of one key one after another. A task whose turn comes too late is rejected and
 * never starts.
 */
export function createTurns(now: () => number = Date.now) {
  const lastTurns = new Map<string, Promise<unknown>>();

  return function takeTurn<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    const askedAt = now();
    const start = () => {
      if (now() - askedAt <= MAX_WAIT_MS) return task();
      throw new NotSentError(codedText('EARLIER_ORDER_TOO_SLOW'));
    };
    const turn = (lastTurns.get(key) ?? Promise.resolve()).then(start, start);
    const forget = () => {
      if (lastTurns.get(key) === turn) lastTurns.delete(key);
    };
    lastTurns.set(key, turn);
    turn.then(forget, forget);
    return turn;
  };
}
