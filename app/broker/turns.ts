import { codedText } from '../shared/coded-texts';
import { AppError } from '../shared/errors';

/** After this time the order's price is stale. */
const MAX_WAIT_MS = 20_000;

/**
 * Runs the tasks of one key one after another. A task that has waited too long is rejected at once
 * and never starts.
 */
export function createTurns(now: () => number = Date.now) {
  const lastTurns = new Map<string, Promise<void>>();

  return function takeTurn<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      const askedAt = now();
      let isWaiting = true;
      const giveUp = () => {
        isWaiting = false;
        reject(new AppError(codedText('EARLIER_ORDER_TOO_SLOW'), { outcome: 'notSent' }));
      };
      const timer = setTimeout(giveUp, MAX_WAIT_MS);
      const start = async () => {
        clearTimeout(timer);
        // The timer stands still while the computer sleeps.
        if (now() - askedAt > MAX_WAIT_MS) giveUp();
        if (isWaiting) await Promise.resolve().then(task).then(resolve, reject);
      };
      const turn = (lastTurns.get(key) ?? Promise.resolve()).then(start);
      lastTurns.set(key, turn);
      void turn.then(() => {
        if (lastTurns.get(key) === turn) lastTurns.delete(key);
      });
    });
  };
}
