import type { PlacedOrder } from '../brokers/broker';
import { sidesOf, type ClientStrategyPlan } from '../strategies';
import type { StrategyRun } from '../strategies/runs';
import type { Evidence } from '.';
import { clientStrategyOf, findMatchTime, groupOrders, isByHand, isChange } from './references';

/** An order of a client strategy, with its bracket and whatever has taken their place. */
export interface StrategyOrder {
  orderRef: string;
  strategyId: string;
  symbol: string;
  /** As it was when it matched. */
  strategy: ClientStrategyPlan;
  matchedAt: number;
  /** The run that has asked for it. */
  run: StrategyRun | undefined;
  isEntry: boolean;
  /** Whether it protects shares that had no stop-loss. One that they have is moved instead. */
  isStopLoss: boolean;
  sent: PlacedOrder;
  /**
   * By the broker, or withdrawn: the broker has refused a part of the bracket, or the person has
   * cancelled one before all of it was confirmed.
   */
  isRefused: boolean;
  group: readonly PlacedOrder[];
}

/** How long the server may wait for the broker's word on an order. */
const MAX_CONFIRMATION_MS = 10_000;

export function listStrategyOrders({
  plan,
  computer,
  orders,
}: Pick<Evidence, 'plan' | 'computer' | 'orders'>): StrategyOrder[] {
  const ofStrategies = orders.filter(({ orderRef }) => !isByHand(orderRef));
  return [...groupOrders(ofStrategies)].flatMap(([orderRef, group]): StrategyOrder[] => {
    const strategyId = clientStrategyOf(orderRef) ?? '';
    const matchedAt = findMatchTime(orderRef);
    const strategy = computer.strategies.list(strategyId, matchedAt, matchedAt)[0]?.plan;
    if (!strategy) return [];
    const { symbol } = group[0];
    const runs = computer.runs.filter(
      (one) => one.strategyId === strategyId && one.symbol === symbol && one.at <= matchedAt,
    );
    const entries = group.filter(({ side }) => side === sidesOf[plan.direction][0]);
    // If others have sold its shares, its stop-loss may have opened the opposite position, which gets one, too.
    const isEntry = entries.length > 0 && runs.at(-1)?.ask?.action !== 'protect';
    const own = isEntry ? entries : group;
    const sent = own.find((order) => !isChange(order)) ?? own[0]!;
    const isCancelledAtOnce = computer.person.cancels.some(
      ({ at, orderId }) =>
        at - sent.placedAt < MAX_CONFIRMATION_MS && group.some(({ id }) => id === orderId),
    );
    const isRefused =
      sent.isRefused ||
      isCancelledAtOnce ||
      (sent.filled === 0 && group.some((order) => order.isRefused));
    const isStopLoss = !isEntry && sent.stopPrice !== null;
    const action = isEntry ? 'enter' : isStopLoss ? 'protect' : 'close';
    const run = runs.findLast(({ ask }) => ask?.action === action);
    const known = { orderRef, strategyId, symbol, strategy, matchedAt, run };
    return [{ ...known, isEntry, isStopLoss, sent, isRefused, group }];
  });
}
