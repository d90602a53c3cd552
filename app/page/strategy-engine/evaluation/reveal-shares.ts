import type { BrokerExecution, BrokerOrder, BrokerPosition } from '../../../shared/broker-records';
import { countShares, coverOf, isLeg, sideOf } from '../../../shared/exit-cover';
import type { StrategyContext } from '../../../shared/strategy-context';
import { isOrderOf } from '../../../shared/strategy-order-rules';
import { normalizePositionPrices } from '../context/position-prices';

/** Returns what the shares that these orders protect have cost; null if they weren't bought today. */
function findCost(legs: readonly BrokerOrder[], fills: readonly BrokerExecution[]): number | null {
  const entries = fills.filter(
    (fill) =>
      fill.orderRef !== null &&
      legs.some(
        (leg) => leg.action !== fill.action && leg.orderRef?.startsWith(fill.orderRef!) === true,
      ),
  );
  const sumOf = (amounts: readonly number[]) => amounts.reduce((sum, amount) => sum + amount, 0);
  const shares = sumOf(entries.map(({ quantity }) => quantity));
  return shares > 0 ? sumOf(entries.map(({ quantity, price }) => quantity * price)) / shares : null;
}

/**
 * Returns the context as the strategy is to see it. An account shows only the difference between shares
 * that are held and others that are sold short, as by a Python strategy: a strategy would buy its own
 * again, and never sell them. Its stop-losses and take-profits tell how many they are.
 */
export function revealShares(context: StrategyContext, strategyId: string): StrategyContext {
  const { symbol, position, openOrders, strategyShares } = context;
  const legs = (openOrders ?? []).filter(
    (order) => isLeg(order) && isOrderOf(strategyId, order.orderRef),
  );
  if (!openOrders || !legs[0]) return context;
  const side = sideOf(legs[0]);
  const holdings = { positions: position ? [position] : [], openOrders, strategyShares };
  const { held, revealed, exits } = coverOf(holdings, symbol, side);
  const isOwn = ({ orderId }: BrokerOrder) => legs.some((leg) => leg.orderId === orderId);
  const shares = Math.min(revealed, countShares(exits.filter(isOwn)));
  if (shares <= held) return context;
  const own: BrokerPosition = {
    symbol,
    position: side === 'sell' ? shares : -shares,
    averageCost: findCost(legs, context.fills ?? []) ?? (held > 0 ? position!.averageCost : null),
    marketPrice: context.price,
    marketValue: null,
    unrealizedPnL: null,
    realizedPnL: null,
    account: position?.account ?? '',
    openTime: null,
  };
  // Copies the figures that are computed on first read without computing them.
  return Object.defineProperties({} as StrategyContext, {
    ...Object.getOwnPropertyDescriptors(context),
    position: { value: normalizePositionPrices(own), enumerable: true },
  });
}
