import { wholePosition } from '../../../shared/exit-cover';
import type { OrderSide } from '../../../shared/manual-orders';
import type { StrategyContext, StrategyPosition } from '../../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';

/** Returns the context with the position that may be traded: its own, if the strategy only looks after that. */
export const tradedContextOf = ({
  context,
  isExitOnly,
}: Pick<ClientStrategyEvaluation, 'context' | 'isExitOnly'>) =>
  isExitOnly ? { ...context, position: context.ownPosition } : context;

/**
 * Returns the position that a strategy can close: the account's, or its own, if the account shows less of it
 * because others hold shares in the other direction.
 */
export function findPosition({ position, ownPosition }: StrategyContext): StrategyPosition | null {
  const [held, own] = [position, ownPosition].map((one) => one?.position ?? 0) as [number, number];
  return own === 0 || held / own >= 1 ? position : ownPosition;
}

/** The same in whole shares; negative is short. Nobody can sell the part of a share. */
export const positionOf = (context: StrategyContext): number =>
  wholePosition(findPosition(context)?.position ?? 0);

export function currentPriceOf({ realtime, price }: StrategyContext): number | null {
  return realtime.price ?? price;
}

export function isAgainstPosition(side: OrderSide, position: number): boolean {
  return side === 'buy' ? position < 0 : position > 0;
}

/** Whether other strategies alone hold the short position: they close it themselves. */
export function isOfOtherStrategies(context: StrategyContext): boolean {
  const { position, ownPosition, strategyShares } = context;
  const short = strategyShares?.reduce((sum, { shares }) => sum + Math.min(0, shares), 0) ?? 0;
  return (ownPosition?.position ?? 0) >= 0 && short <= (position?.position ?? 0);
}
