import { divideShares } from './divide-shares';
import type { Check } from '.';

/** A strategy that sells its own shares sells nobody else's. */
export const checkOwners: Check = (evidence) => {
  const { market, sent, entered } = evidence;
  // Whatever the user enters by hand in the simulation replaces a position.
  if (market.splits.length === 0 && entered.some(({ isAdded }) => !isAdded)) return [];
  return sent.flatMap(({ orderRef, strategyId, strategy, isEntry, symbol, group }) => {
    if (strategy.kind !== 'turns' || isEntry) return [];
    const { trades } = divideShares(symbol, evidence);
    const taken = trades.filter(
      ({ owner, orderId }) => owner !== strategyId && group.some(({ id }) => id === orderId),
    );
    return taken.map(({ owner, quantity }) => `${orderRef} sold ${quantity} shares of ${owner}.`);
  });
};
