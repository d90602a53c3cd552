/**
 * Looks after the exits whose displacement never came to an end: the server has died meanwhile, or the
 * outcome of the order that they gave way to is unknown.
 */
import { createLogger } from '../../platform/logger';
import { errorMessage, outcomeOf } from '../../shared/errors';
import { isRecent } from '../../shared/recency';
import { canonicalSymbol } from '../../shared/symbols';
import type { Protection } from '../protection';
import type { BrokerAccount } from '../types';
import type { ExitServices } from './look-after-exits';
import { restoreExits } from './restore-exits';

const logger = createLogger('PositionExits');

/** A lost order may still reach the broker, and a position may not show its last fill yet. */
const LOOK_AFTER_MS = 30_000;

export async function restoreDisplacedExits({
  router,
  protection,
  now = Date.now,
}: ExitServices): Promise<void> {
  const positions = new Map<string, ReturnType<Protection['listDisplaced']>[number]>();
  for (const exit of protection.listDisplaced()) {
    const { symbol, action } = exit.order;
    positions.set(JSON.stringify([exit.account, canonicalSymbol(symbol), action]), exit);
  }
  for (const { account, order, displacedAt } of positions.values()) {
    // An operation may still be running.
    if (isRecent(displacedAt, LOOK_AFTER_MS, now())) continue;
    const { symbol } = order;
    try {
      const restore = (open: BrokerAccount) => restoreExits(open, order, protection);
      const state = await router.takeTurn(symbol, { account }, restore);
      if (state && state !== 'kept') logger.warn(`The stop-loss of ${symbol} is ${state}.`);
    } catch (error) {
      // Another account is active, or the broker is away.
      if (outcomeOf(error) === 'notSent') continue;
      const reason = errorMessage(error, 'no reason');
      logger.warn(`Can't tell yet whether ${symbol} has its stop-loss:`, reason);
    }
  }
}
