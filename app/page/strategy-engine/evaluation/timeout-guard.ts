import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { isRecent } from '../../../shared/recency';

/** How long a strategy is suspended after repeated timeouts. */
const SUSPENSION_MS = 30_000;

/**
 * Suspends strategies that time out, because each timeout blocks the page, on every symbol. A
 * single one may come from a busy machine, so two in a row are needed.
 */
export function createTimeoutGuard(now: () => number) {
  const timeouts = new WeakMap<
    ClientStrategyDocument,
    { consecutive: number; timedOutAt: number }
  >();
  return {
    isSuspended(strategy: ClientStrategyDocument): boolean {
      const { consecutive = 0, timedOutAt = 0 } = timeouts.get(strategy) ?? {};
      return consecutive > 1 && isRecent(timedOutAt, SUSPENSION_MS, now());
    },

    recordRun(strategy: ClientStrategyDocument, isStopped: boolean): void {
      if (!isStopped) {
        timeouts.delete(strategy);
        return;
      }
      const consecutive = (timeouts.get(strategy)?.consecutive ?? 0) + 1;
      timeouts.set(strategy, { consecutive, timedOutAt: now() });
    },
  };
}
