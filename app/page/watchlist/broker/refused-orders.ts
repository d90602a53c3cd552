import type { RefusedOrder } from '../../../shared/broker-records';
import { countMissingShares } from '../../../shared/missing-exits';
import { canonicalSymbol } from '../../../shared/symbols';
import type { BrokerState } from '../desk/states';

type State = Pick<BrokerState, 'trades' | 'account' | 'activeOrders'>;

const hasEndedWithDay = ({ cause }: RefusedOrder) => cause === 'day';

function countIn({ account, activeOrders }: State, exits: readonly RefusedOrder[]): number {
  return countMissingShares(exits, {
    positions: account?.positions ?? [],
    openOrders: activeOrders,
  });
}

/** Returns the refused orders to report: entries, and exits with the shares that still miss them. */
export function findRefusedOrders(state: State): RefusedOrder[] {
  return (state.trades?.refusedOrders ?? [])
    .filter((order) => !hasEndedWithDay(order))
    .map((order) =>
      order.role === 'parent' ? order : { ...order, quantity: countIn(state, [order]) },
    )
    .filter(({ quantity }) => quantity > 0);
}

/**
 * Returns the stop-losses that have ended with their day, with the shares that still miss them: one for
 * each position.
 */
export function findEndedStops(state: State): RefusedOrder[] {
  const ended = (state.trades?.refusedOrders ?? []).filter(hasEndedWithDay);
  return [...new Set(ended.map(({ symbol }) => canonicalSymbol(symbol)))]
    .map((symbol) => {
      const stops = ended.filter((order) => canonicalSymbol(order.symbol) === symbol);
      return { ...stops[0]!, quantity: countIn(state, stops) };
    })
    .filter(({ quantity }) => quantity > 0);
}
