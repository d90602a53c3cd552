import type { OrderSide } from '../../../shared/manual-orders';
import type { StrategyContext } from '../../../shared/strategy-context';

/** The symbol's position in shares; negative is short. */
export function positionOf({ position }: StrategyContext): number {
  return position?.position ?? 0;
}

export function currentPriceOf({ realtime, price }: StrategyContext): number | null {
  return realtime.price ?? price;
}

export function isAgainstPosition(side: OrderSide, position: number): boolean {
  return side === 'buy' ? position < 0 : position > 0;
}
