import { countShares, coverOf, isLeg, wholePosition } from '../../../shared/exit-cover';
import type { OrderSide } from '../../../shared/manual-orders';
import { readSignalReference } from '../../../shared/python-strategy-signals';
import type { StrategyContext } from '../../../shared/strategy-context';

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

/** Whether Python strategies alone hold the position, as their exits tell: they close it themselves. */
export function isOfPythonStrategies({ symbol, position, openOrders }: StrategyContext): boolean {
  if (!position || !openOrders) return false;
  const { held, exits } = coverOf({ positions: [position], openOrders }, symbol);
  const theirs = exits.filter(
    (order) => isLeg(order) && readSignalReference(order.orderRef).signalId !== undefined,
  );
  return countShares(theirs) >= held;
}
