import { wholePosition } from '../../../shared/exit-cover';
import type { OrderSide } from '../../../shared/manual-orders';
import type { StrategyContext } from '../../../shared/strategy-context';
import { isClientStrategy } from '../../../shared/strategy-order-rules';

/** The symbol's position in whole shares; negative is short. Nobody can sell the part of a share. */
export function positionOf({ position }: StrategyContext): number {
  return wholePosition(position?.position ?? 0);
}

export function currentPriceOf({ realtime, price }: StrategyContext): number | null {
  return realtime.price ?? price;
}

export function isAgainstPosition(side: OrderSide, position: number): boolean {
  return side === 'buy' ? position < 0 : position > 0;
}

/** Whether Python strategies alone hold the short position: they close it themselves. */
export function isOfPythonStrategies({ position, strategyShares = [] }: StrategyContext): boolean {
  const theirs = strategyShares
    .filter(({ strategyId }) => !isClientStrategy(strategyId))
    .reduce((sum, { shares }) => sum + Math.min(0, shares), 0);
  return theirs <= (position?.position ?? 0);
}
