import type {
  AccountSnapshot,
  BrokerOrder,
  DailyTradesSnapshot,
} from '../../shared/broker-records';
import { countExitShares } from '../../shared/exit-orders';
import { toHoldingKey, type StrategySignal } from '../../shared/python-strategy-signals';
import { createSignalFinder, listOwnedFills } from '../../shared/signal-fills';
import { hasOrderEnded } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import {
  countClosable,
  findClosingOrders,
  isMarketOrder,
  makeRoom,
  noRoom,
  type ExitPlan,
} from './closing-orders';
import type { ExitTerms } from './plan-position-exit';

/** The account, with the signals of all strategies: they tell whose its orders and fills are. */
export interface SharedAccount {
  account: AccountSnapshot;
  trades: DailyTradesSnapshot;
  signals: StrategySignal[];
}

/**
 * Plans the exit of one Python strategy, which shares the symbol's position with others. It closes
 * the strategy's own shares alone, and replaces the strategy's own orders. One for all shares held
 * also replaces the exits of other strategies' entries, which would open a position in the opposite
 * direction.
 */
export function planSignalExit(
  { side, quantity: requested, canFillAtOnce }: ExitTerms,
  signal: StrategySignal,
  symbol: string,
  { account, trades, signals }: SharedAccount,
): ExitPlan {
  const findSignal = createSignalFinder(trades, signals);
  const open = trades.openOrders.filter(
    (order) => isSameSymbol(order.symbol, symbol) && !hasOrderEnded(order.status),
  );
  const isOwn = (order: BrokerOrder, kind: StrategySignal['kind']) => {
    const cause = findSignal(order);
    return cause?.strategyId === signal.strategyId && cause.kind === kind;
  };
  const ownExits = open.filter((order) => isOwn(order, 'exit'));
  const closing = findClosingOrders(side, open);

  // What the user or another strategy holds in the opposite direction hides the strategy's shares.
  const ignored = signal.ignoredShares ?? 0;
  const hidden = Math.max(0, side === 'sell' ? -ignored : ignored);
  const isElsewhere = signal.heldIn && signal.heldIn !== toHoldingKey(account, symbol);
  const position =
    account.positions.find((held) => isSameSymbol(held.symbol, symbol))?.position ?? 0;
  const othersExiting = countExitShares(
    closing.filter((order) => isMarketOrder(order) && !ownExits.includes(order)),
  );
  const total = countClosable(side, side === 'sell' ? position + hidden : position - hidden);
  const held = isElsewhere ? 0 : Math.max(0, total - othersExiting);

  // The strategy's stop or target may have filled since its signal. What is left isn't its own.
  const counted = signal.countedFills;
  const closedSince = listOwnedFills(symbol, trades, signals)
    .filter((fill) => fill.signal?.strategyId === signal.strategyId)
    .map((fill) => (counted ? fill.quantity - (counted[fill.orderId] ?? 0) : 0))
    .reduce((sum, shares) => sum + Math.max(0, side === 'sell' ? -shares : shares), 0);
  const signalled = signal.quantity ? Math.round(signal.quantity) : held;
  const wanted = requested ?? signalled;
  const quantity = Math.min(wanted, Math.max(wanted, signalled) - closedSince, held);
  if (quantity <= 0) return { obstacle: 'noPosition' };

  const strategyShares = Math.min(signalled - closedSince, held);
  // The strategy repeats its exit on every bar, even while a limit order for those shares is open.
  const exiting = countExitShares(ownExits.filter((order) => closing.includes(order)));
  if (exiting > 0 && quantity + exiting > strategyShares) return { obstacle: 'alreadyExiting' };

  const foreignExits = closing.filter((order) => {
    const cause = findSignal(order);
    return cause?.kind === 'entry' && cause.side !== side && cause.strategyId !== signal.strategyId;
  });
  const closesAll = quantity === held && hidden === 0;
  const ownOrders = open.filter((order) => isOwn(order, 'entry'));
  const replaced = [...ownOrders, ...(closesAll ? foreignExits : [])];
  if (replaced.length === 0) return { quantity, ...noRoom };
  if (!canFillAtOnce) return { obstacle: 'ordersWaiting' };

  const protecting = ownOrders.filter((order) => closing.includes(order));
  const covered = countExitShares(protecting);
  const bare = held - quantity - countExitShares(closing.filter((one) => !ownOrders.includes(one)));
  // Its entries may have bought more: since the signal, or what now counts as another strategy's.
  const kept = Math.max(strategyShares - quantity, Math.min(covered - quantity, bare));
  if (kept <= 0) return { quantity, replaced, reduced: [] };

  // A part: the orders that protect the other shares go on working.
  const room = protecting.length === ownOrders.length && makeRoom(covered - kept, protecting, open);
  return room ? { quantity, ...room } : { obstacle: 'ordersWaiting' };
}
