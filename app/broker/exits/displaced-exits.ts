/**
 * Looks after the exits whose displacement never came to an end: the server has died meanwhile, or the
 * outcome of the order that they gave way to is unknown.
 */
import { createLogger } from '../../platform/logger';
import { errorMessage, outcomeOf } from '../../shared/errors';
import { isRecent } from '../../shared/recency';
import type { Protection, ProtectiveExit } from '../protection';
import type { BrokerRouter } from '../router';
import { restoreExits } from './restore-exits';

const logger = createLogger('PositionExits');

/** A lost order may still reach the broker, and a position may not show its last fill yet. */
const LOOK_AFTER_MS = 30_000;

export interface DisplacedExitsOptions {
  router: BrokerRouter;
  protection: Pick<Protection, 'groupDisplaced' | 'settle'>;
  now: () => number;
}

/** Looks every 10 seconds until it is stopped. */
export function lookAfterDisplacedExits({
  router,
  protection,
  now,
}: DisplacedExitsOptions): () => void {
  let timer: NodeJS.Timeout | undefined;

  const look = (key: string, { account, order: { symbol } }: ProtectiveExit): Promise<void> =>
    router.takeTurn(symbol, { account }, async (open) => {
      // Their operation may have settled them while this one waited for its turn.
      const exits = protection.groupDisplaced().get(key);
      const state = exits && (await restoreExits(open, exits, { protection, now }));
      if (state && state !== 'kept') logger.warn(`The stop-loss of ${symbol} is ${state}.`);
    });

  async function lookAtAll(): Promise<void> {
    for (const [key, exits] of protection.groupDisplaced()) {
      const [first] = exits;
      const isRunning = exits.some((exit) => isRecent(exit.displacedAt!, LOOK_AFTER_MS, now()));
      if (!first || isRunning) continue;
      await look(key, first).catch((error: unknown) => {
        // Another account is active, or the broker is away.
        if (outcomeOf(error) === 'notSent') return;
        const reason = errorMessage(error, 'no reason');
        logger.warn(`Can't tell yet whether ${first.order.symbol} has its stop-loss:`, reason);
      });
    }
  }

  function lookLater(): void {
    timer = setTimeout(() => void lookAtAll().finally(lookLater), LOOK_AFTER_MS / 3).unref();
  }
  lookLater();
  return () => clearTimeout(timer);
}
