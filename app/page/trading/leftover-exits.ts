import type { BrokerExecution, BrokerOrder } from '../../shared/broker-records';
import {
  coverOf,
  isLeg,
  isStopOrder,
  shrinkExits,
  sideOf,
  sortByProtection,
  type Holdings,
  type Reduction,
} from '../../shared/exit-cover';
import { isSameSymbol } from '../../shared/symbols';
import { toMilliseconds } from '../../shared/value-readers';

/**
 * Whether a trade has closed the position that the order was there to close: the symbol's last trade
 * was on the same side, and later than the order.
 */
function hasLostPosition(
  { symbol, action, orderTime }: BrokerOrder,
  executions: readonly BrokerExecution[],
): boolean {
  const placedAt = toMilliseconds(orderTime);
  const last = executions
    .filter((fill) => isSameSymbol(fill.symbol, symbol))
    .toSorted((first, second) => Date.parse(first.execTime) - Date.parse(second.execTime))
    .at(-1);
  return placedAt !== null && last?.action === action && Date.parse(last.execTime) > placedAt;
}

/**
 * Returns the exits that could trade more shares than are left to close, each with the quantity that
 * fits. Brokers don't change them: one that fills opens a position in the opposite direction.
 */
export function findLeftoverExits(
  holdings: Holdings,
  executions: readonly BrokerExecution[],
): Reduction[] {
  const { openOrders } = holdings;
  const isRepeated = ({ symbol, action }: BrokerOrder, index: number) =>
    openOrders
      .slice(0, index)
      .some((order) => order.action === action && isSameSymbol(order.symbol, symbol));
  return openOrders.flatMap((one, index) => {
    if (isRepeated(one, index)) return [];
    const { held, exits } = coverOf(holdings, one.symbol, sideOf(one));
    const leftovers = exits.filter(
      (order) =>
        isLeg(order) || (held > 0 ? isStopOrder(order) : hasLostPosition(order, executions)),
    );
    return shrinkExits(held, sortByProtection(leftovers));
  });
}
