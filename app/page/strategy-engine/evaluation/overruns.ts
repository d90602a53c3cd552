import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { TIME_LIMIT_MS } from '../compiler/time-limit';

/** How long a strategy that keeps running over its time is left alone. */
const REST_MS = 30_000;

/**
 * A strategy that never ends stands still with the page for as long as its limit, on every symbol.
 * One overrun may come from a busy machine; after the second in a row the strategy rests.
 */
export function createOverrunWatch(now: () => number) {
  const overruns = new WeakMap<ClientStrategyDocument, { inARow: number; restsUntil: number }>();
  return {
    isResting: (strategy: ClientStrategyDocument) =>
      now() < (overruns.get(strategy)?.restsUntil ?? -Infinity),

    note(strategy: ClientStrategyDocument, durationMs: number): void {
      if (durationMs < TIME_LIMIT_MS) {
        overruns.delete(strategy);
        return;
      }
      const inARow = (overruns.get(strategy)?.inARow ?? 0) + 1;
      overruns.set(strategy, { inARow, restsUntil: inARow > 1 ? now() + REST_MS : -Infinity });
    },
  };
}
