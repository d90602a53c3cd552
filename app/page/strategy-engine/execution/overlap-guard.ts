import { orderIntentKey, strategySymbolKey, type StrategyOrderOwner } from './records';

/** The wait that is reported while an order is still in flight. */
const MAX_SECONDS = 60;

/**
 * Keeps a strategy from sending two orders for a symbol at once or shortly one after the other: the
 * first may not show in the position yet.
 */
export function createOverlapGuard(now: () => number) {
  /** When each lock ends, in milliseconds since 1970; Infinity while its order is in flight. */
  const locks = new Map<string, number>();

  function remainingOf(key: string): string | null {
    const seconds = Math.ceil(((locks.get(key) ?? 0) - now()) / 1000);
    return seconds > 0 ? `${Math.min(seconds, MAX_SECONDS)}s` : null;
  }

  return {
    lock(order: StrategyOrderOwner, until: number): void {
      locks.set(orderIntentKey(order), until);
      locks.set(strategySymbolKey(order), until);
    },

    /** Returns why the order must wait, or null when it may be sent. */
    findRefusal: (order: StrategyOrderOwner): string | null => {
      const ofIntent = remainingOf(orderIntentKey(order));
      if (ofIntent) return `duplicate strategy order intent is cooling down for ${ofIntent}`;
      const ofSymbol = remainingOf(strategySymbolKey(order));
      if (!ofSymbol) return null;
      const { strategyName, symbol } = order;
      return `${strategyName} on ${symbol} is locked for ${ofSymbol} after a recent strategy order attempt`;
    },
  };
}
