import type { BrokerOrder } from '../../shared/broker-records';
import {
  countShares,
  coverOf,
  isMarketOrder,
  shrinkExits,
  sortByProtection,
  wholeShares,
  type Holdings,
} from '../../shared/exit-cover';
import type { AccountReading } from '../../shared/python-strategy-feeds';
import type { StrategySignal } from '../../shared/python-strategy-signals';
import { createSignalFinder } from '../../shared/signal-fills';
import { hasEndedEarly } from '../../shared/submitted-orders';
import { addCancels, exitObstacle, type ExitPlan } from './give-way';
import type { ExitTerms } from './plan-position-exit';

/** How the broker learns what Python strategies hold. */
export interface StrategyTools {
  /** The newest signals of all strategies. */
  readSignals: () => StrategySignal[];
  /** Returns how many shares of its strategy an exit signal may close now. */
  countStrategyShares: (signal: StrategySignal, account: AccountReading) => number;
}

/**
 * Plans the exit of one Python strategy, which shares the symbol's position with others. It closes
 * the strategy's own shares alone, and replaces the strategy's own orders. The exits of others give way
 * as far as they would open a position in the opposite direction.
 */
export function planSignalExit(
  exit: Pick<ExitTerms, 'symbol' | 'side' | 'quantity' | 'mayReplace' | 'reservesShares'>,
  holdings: Holdings,
  {
    signal,
    signals,
    ownShares: booked,
  }: {
    signal: StrategySignal;
    /** Of all strategies: they tell whose the orders are. */
    signals: StrategySignal[];
    ownShares: number;
  },
): ExitPlan {
  const { symbol, side, quantity: requested, mayReplace, reservesShares } = exit;
  const findSignal = createSignalFinder(signals);
  const open = holdings.openOrders.filter(({ status }) => !hasEndedEarly(status));
  const isOwn = (order: BrokerOrder, kind: StrategySignal['kind']) => {
    const cause = findSignal(order);
    return cause?.strategyId === signal.strategyId && cause.kind === kind;
  };
  const cover = coverOf({ ...holdings, openOrders: open }, symbol, side);
  const ownExits = cover.exits.filter((order) => isOwn(order, 'exit'));
  const othersExiting = cover.leaving - countShares(ownExits.filter(isMarketOrder));
  // Its fills may come later than the position that they have made smaller.
  const ownShares = Math.min(booked, wholeShares(cover.owned));
  // What others hold in the opposite direction hides the strategy's shares. Their orders may enlarge that.
  const isHidden = ownShares > wholeShares(cover.held);
  const held = wholeShares(Math.max(cover.held, ownShares) - othersExiting);
  const strategyShares = Math.min(ownShares, held);
  const signalled = signal.quantity ? Math.round(signal.quantity) : ownShares;
  // The user may have asked for more.
  const extra = Math.max(0, (requested ?? 0) - signalled);
  const quantity = Math.min(requested ?? signalled, ownShares + extra, held);
  if (ownShares === 0 || quantity <= 0) throw exitObstacle('NO_POSITION_LEFT');

  // The strategy repeats its exit on every bar, even while a limit order for those shares is open.
  const exiting = countShares(ownExits);
  if (exiting > 0 && quantity + exiting > strategyShares) throw exitObstacle('ALREADY_EXITING');

  const protecting = cover.exits.filter((order) => isOwn(order, 'entry'));
  const others = cover.exits.filter(
    (order) => !isMarketOrder(order) && !protecting.includes(order),
  );
  const left = wholeShares(cover.owned - cover.leaving) - quantity;
  const covered = countShares(protecting);
  // Its entries may have bought more: since the signal, or what now counts as another strategy's.
  const bought = Math.min(covered - quantity, left - countShares(others));
  const kept = Math.min(covered, Math.max(0, strategyShares - exiting - quantity, bought));
  const ownOrders = open.filter((order) => isOwn(order, 'entry'));
  const reduced = [
    ...(kept > 0 ? shrinkExits(kept, protecting, reservesShares) : []),
    ...shrinkExits(isHidden ? Infinity : left - kept, sortByProtection(others), reservesShares),
  ];
  const changes = addCancels(kept > 0 ? [] : ownOrders, reduced);
  if (changes.length > 0 && !mayReplace) throw exitObstacle('EXITS_IN_THE_WAY');
  return { quantity, changes };
}
