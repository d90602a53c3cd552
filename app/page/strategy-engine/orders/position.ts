import type { OrderSide } from '../../../shared/manual-orders';
import type { StrategyContext } from '../../../shared/strategy-context';

/** The symbol's position; below 0 is short. */
export function positionOf({ position }: StrategyContext): number {
  return position?.position ?? 0;
}

export function currentPriceOf({ realtime, price }: StrategyContext): number | null {
  return realtime.price ?? price;
}

/** Against an open position an order is an exit. */
export function inferIntent(side: OrderSide, position: number): 'entry' | 'exit' {
  const direction = side === 'buy' ? 1 : -1;
  return position * direction < 0 ? 'exit' : 'entry';
}
