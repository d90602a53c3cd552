import type { BrokerOrder, DailyTradesSnapshot } from '../../shared/broker-records';
import {
  countReplaced,
  countShares,
  isMarketOrder,
  isOnSide,
  toEntryReference,
  type Holdings,
} from '../../shared/exit-cover';
import { exitObstacle } from '../../shared/exit-plans/exit-plan';
import { findShares, isOrderOf, sumFillsByOrder, toOwner } from '../../shared/strategy-order-rules';
import { isSameSymbol } from '../../shared/symbols';
import type { PositionExit } from './plan-exit';

/**
 * Returns how many shares a client strategy's exit is still meant for. Since the strategy saw the
 * position, its stop-loss or take-profit may have sold some of them. Its entry may have bought more,
 * which an exit of the whole position closes, too. One for the strategy's own shares closes no others.
 * Those of others are closed only while the account shows them: a short position may hide them.
 */
export function countWanted(
  { quantity, payload: { side }, execution }: PositionExit,
  {
    positions,
    trades: { executions, strategyShares },
  }: Pick<Holdings, 'positions'> & {
    trades: Pick<DailyTradesSnapshot, 'executions' | 'strategyShares'>;
  },
  openOrders: readonly BrokerOrder[],
): number | null {
  if (quantity === null || !execution?.position?.fills) return quantity;
  const { quantity: held, fills: seen, ownQuantity = 0 } = execution.position;
  const direction = side === 'sell' ? 1 : -1;
  /** "Sell 50 at +3%, 30 more at +5%": the first exit doesn't sell the shares of the second. */
  const isOtherPart = (reference: string, filled: number) =>
    execution.asksOnce && direction * filled < 0 && reference === toEntryReference(reference);
  const change = Object.entries(sumFillsByOrder(executions, execution.symbol))
    .filter(
      ([reference, filled]) =>
        isOrderOf(execution.strategyId, reference) && !isOtherPart(reference, filled),
    )
    .reduce((sum, [reference, filled]) => sum + filled - (seen[reference] ?? 0), 0);
  const bought = direction * change;
  // Somebody else may have sold them, or another exit of the strategy. One may still wait for the open.
  const ownShares = findShares(strategyShares, toOwner(execution.strategyId), execution.symbol);
  const own = direction * (ownShares?.shares ?? 0);
  const isOwn = ({ orderRef }: Pick<BrokerOrder, 'orderRef'>) =>
    isOrderOf(execution.strategyId, orderRef);
  const leaving = openOrders.filter((order) => isMarketOrder(order) && isOnSide(order, side));
  const ownLeft = own - countShares(leaving.filter(isOwn)) - countReplaced(leaving, isOwn);
  const isOfOwn = direction * ownQuantity >= quantity;
  if (isOfOwn && own > 0 && ownLeft <= 0) throw exitObstacle('ALREADY_EXITING');
  const shown = positions.find(({ symbol }) => isSameSymbol(symbol, execution.symbol));
  const closable = isOfOwn ? ownLeft : Math.max(ownLeft, direction * (shown?.position ?? 0));
  const left = strategyShares ? closable : Infinity;
  // Whoever has approved the exit has read its quantity.
  const closesAll = !execution.isApproved && quantity >= Math.abs(held);
  const wanted = quantity + (closesAll ? bought : Math.min(0, bought));
  return Math.max(0, Math.floor(Math.min(wanted, left)));
}
