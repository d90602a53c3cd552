/**
 * Looks after the exits whose displacement never came to an end: the server has died meanwhile, or the
 * outcome of the order that they gave way to is unknown.
 */
import { createLogger } from '../../platform/logger';
import { errorMessage, outcomeOf } from '../../shared/errors';
import { etDateOf } from '../../shared/market-time';
import { isRecent } from '../../shared/recency';
import { isSameSymbol } from '../../shared/symbols';
import type { DisplacedExit, Protection } from '../protection';
import type { BrokerRouter } from '../router';
import { restoreExits } from './restore-exits';

const logger = createLogger('PositionExits');

/** A lost order may still reach the broker, and a position may not show its last fill yet. */
const LOOK_AFTER_MS = 30_000;

export interface DisplacedExitsOptions {
  router: BrokerRouter;
  protection: Pick<Protection, 'listDisplaced' | 'settle'>;
  now: () => number;
}

/** Looks every 10 seconds until it is stopped. */
export function lookAfterDisplacedExits({
  router,
  protection,
  now,
}: DisplacedExitsOptions): () => void {
  let timer: NodeJS.Timeout | undefined;

  /** Those of one operation have the same time. */
  const listGroup = ({ since, order }: DisplacedExit) =>
    protection
      .listDisplaced()
      .filter((one) => one.since === since && isSameSymbol(one.order.symbol, order.symbol));

  async function look(first: DisplacedExit): Promise<void> {
    const { account, since, averageCost, order } = first;
    await router.takeTurn(order.symbol, { account }, async (open) => {
      // Their operation may have settled them while this one waited for its turn.
      const exits = listGroup(first);
      if (exits.length === 0) return;
      // The user decides about a position that has changed since, and about yesterday's.
      const restoration = await restoreExits(
        open,
        exits,
        (held) => etDateOf(since) === etDateOf(now()) && held.averageCost === averageCost,
      );
      if (!restoration) return;
      const { isRestored, missing } = restoration;
      protection.settle(exits, missing);
      if (isRestored) logger.warn(`The stop-loss of ${order.symbol} was put back.`);
      if (missing.length > 0) logger.warn(`${order.symbol} has lost ${missing.length} exits.`);
    });
  }

  async function lookAtAll(): Promise<void> {
    for (const exit of protection.listDisplaced()) {
      if (isRecent(exit.since, LOOK_AFTER_MS, now()) || listGroup(exit)[0] !== exit) continue;
      await look(exit).catch((error: unknown) => {
        // Another account is active, or the broker is away.
        if (outcomeOf(error) === 'notSent') return;
        const reason = errorMessage(error, 'no reason');
        logger.warn(`Can't tell yet whether ${exit.order.symbol} has its stop-loss:`, reason);
      });
    }
  }

  function lookLater(): void {
    timer = setTimeout(() => void lookAtAll().finally(lookLater), LOOK_AFTER_MS / 3).unref();
  }
  lookLater();
  return () => clearTimeout(timer);
}
