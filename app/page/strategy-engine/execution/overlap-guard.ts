import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { StrategyExecutionLogEntry } from '../../../shared/strategy-executions';
import { coversExit, isCoolingDown, ORDER_COOLDOWN_MS } from '../../../shared/strategy-order-rules';
import { orderIntentKey, strategySymbolKey, type StrategyOrderOwner } from './records';

type GuardedOrder = StrategyOrderOwner & Pick<StrategyExecutionLogEntry, 'position'>;

interface Lock {
  order: GuardedOrder;
  /** Milliseconds since 1970; null while the order is in flight. */
  endedAt: number | null;
}

/**
 * Keeps a strategy from sending two orders for a symbol at once or shortly one after the other: the
 * first may not show in the position yet.
 */
export function createOverlapGuard(now: () => number) {
  const locks = new Map<string, Lock>();

  /** Returns null when the key isn't locked. */
  function secondsLeft(key: string): number | null {
    const lock = locks.get(key);
    if (!lock) return null;
    const { endedAt } = lock;
    if (endedAt === null) return ORDER_COOLDOWN_MS / 1000;
    if (!isCoolingDown(endedAt, now())) return null;
    return Math.ceil((endedAt + ORDER_COOLDOWN_MS - now()) / 1000);
  }

  return {
    lock(order: GuardedOrder, endedAt: number | null): void {
      locks.set(orderIntentKey(order), { order, endedAt });
      locks.set(strategySymbolKey(order), { order, endedAt });
    },

    release: (order: GuardedOrder): void => {
      locks.delete(orderIntentKey(order));
      locks.delete(strategySymbolKey(order));
    },

    /** After an exit that wasn't sent: only the same one has to wait. */
    allowOthers: (order: GuardedOrder): void => {
      locks.delete(strategySymbolKey(order));
    },

    /** Whether an exit that holds a lock closes, or has just tried to close, these shares. */
    isExitUnderway: (order: GuardedOrder): boolean =>
      [orderIntentKey(order), strategySymbolKey(order)].some(
        (key) => secondsLeft(key) !== null && coversExit(locks.get(key)!.order, order),
      ),

    /** Returns why the order must wait, or null when it may be sent. */
    findRefusal: (order: StrategyOrderOwner): CodedText | null => {
      const ofIntent = secondsLeft(orderIntentKey(order));
      if (ofIntent !== null) {
        return codedText('SAME_ORDER_COOLING_DOWN', { seconds: ofIntent });
      }
      const ofSymbol = secondsLeft(strategySymbolKey(order));
      if (ofSymbol === null) return null;
      const { strategyName: strategy, symbol } = order;
      return codedText('STRATEGY_COOLING_DOWN', { strategy, symbol, seconds: ofSymbol });
    },
  };
}
