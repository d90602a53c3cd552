import { divideShares, USER } from './divide-shares';
import type { Check } from '.';

/** A strategy that sells its own shares sells nobody else's. */
export const checkOwners: Check = (evidence) => {
  const { market, sent, entered } = evidence;
  // Whatever the user enters by hand in the simulation replaces a position.
  if (market.splits.length === 0 && entered.some(({ isAdded }) => !isAdded)) return [];
  return sent.flatMap(({ orderRef, strategyId, strategy, isEntry, symbol, sent: order, group }) => {
    if (strategy.kind !== 'turns' || isEntry) return [];
    const { trades } = divideShares(symbol, evidence);
    /** Whether the user has sold the strategy's shares while its order was on its way. */
    const wasOvertaken = (filledAt: number) =>
      trades.some(
        ({ owner, sender, closedAt }) =>
          owner === strategyId &&
          sender === USER &&
          closedAt > order.placedAt &&
          closedAt <= filledAt,
      );
    const taken = trades.filter(
      ({ owner, orderId, closedAt }) =>
        owner !== strategyId && group.some(({ id }) => id === orderId) && !wasOvertaken(closedAt),
    );
    return taken.map(({ owner, quantity }) => `${orderRef} sold ${quantity} shares of ${owner}.`);
  });
};
