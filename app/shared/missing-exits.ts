import type { RefusedOrder } from './broker-records';
import { countShares, coverOf, isStopOrder, wholeShares, type Holdings } from './exit-cover';

/**
 * Returns how many of the shares of missing exits nothing protects: none once they are closed, or
 * covered by other exits of their kind. All must be for the same symbol, side and role.
 */
export function countMissingShares(exits: readonly RefusedOrder[], holdings: Holdings): number {
  const [first] = exits;
  if (!first) return 0;
  const cover = coverOf(holdings, first.symbol, first.action === 'SELL' ? 'sell' : 'buy');
  const targets = cover.exits.filter((order) => !isStopOrder(order));
  const covered = first.role === 'stop-loss' ? cover.stopped : countShares(targets);
  const missing = exits.reduce((sum, { quantity }) => sum + quantity, 0);
  return Math.min(missing, wholeShares(cover.held - covered));
}
