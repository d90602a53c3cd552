import type { BrokerOrder } from '../broker-records';
import { coverOf, type Holdings } from '../exit-cover';
import type { StrategyExecutionRecord } from '../strategy-executions';
import { findShares, isOrderOf, toOwner } from '../strategy-order-rules';
import type { ExitPlan } from './exit-plan';
import { planPositionExit, type ExitTerms } from './plan-position-exit';

/** Plans the exit of a client strategy: for the server that sends it, and for the page that first asks the user. */
export function planStrategyExit(
  exit: ExitTerms & Pick<StrategyExecutionRecord['payload'], 'orderRef'>,
  { strategyId, asksOnce }: StrategyExecutionRecord,
  holdings: Holdings,
): ExitPlan {
  const { symbol, side, orderType, quantity, mayReplace } = exit;
  // The author may name the orders.
  const isOwn = ({ orderRef }: BrokerOrder) =>
    isOrderOf(strategyId, orderRef) || orderRef === exit.orderRef;
  const own = findShares(holdings.strategyShares, toOwner(strategyId), symbol);
  const ownShares = Math.abs(own?.shares ?? 0);
  // An order for no more than the strategy holds is for its own shares.
  const isForOwn = quantity !== null && quantity <= ownShares;
  const closable = isForOwn ? ownShares : coverOf(holdings, symbol, side).held;
  // "Sell 30 at 101, 30 more at 102": limit orders for further shares stand beside each other.
  const hasOthers = orderType === 'stop' ? isForOwn : asksOnce && !mayReplace;
  return planPositionExit(exit, holdings, isOwn, hasOthers ? closable : undefined);
}
