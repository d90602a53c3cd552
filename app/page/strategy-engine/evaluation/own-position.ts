import type { StrategyContext } from '../../../shared/strategy-context';
import { findShares, toOwner } from '../../../shared/strategy-order-rules';
import { normalizePositionPrices } from '../context/position-prices';

/** Returns the context as one strategy is to see it: with the shares that its own orders have bought. */
export function addOwnPosition(context: StrategyContext, strategyId: string): StrategyContext {
  const { price: marketPrice, symbol, position } = context;
  const own = findShares(context.strategyShares, toOwner(strategyId), symbol);
  if (!own) return context;
  const { shares, averageCost, openedAt: openTime } = own;
  const gain = marketPrice && averageCost && marketPrice - averageCost;
  const ownPosition = normalizePositionPrices({
    ...{ symbol, position: shares, averageCost, marketPrice, openTime },
    marketValue: marketPrice && marketPrice * shares,
    unrealizedPnL: gain && gain * shares,
    realizedPnL: null,
    account: position?.account ?? '',
  });
  // Copies the figures that are computed on first read without computing them.
  return Object.defineProperties({} as StrategyContext, {
    ...Object.getOwnPropertyDescriptors(context),
    ownPosition: { value: ownPosition, enumerable: true },
  });
}
