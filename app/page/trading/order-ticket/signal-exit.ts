/**
 * Prepares the order of a Python strategy's exit signal. The shares' take-profit and stop-loss are
 * working orders at the broker; left open, they would open a position in the opposite direction.
 */
import type { BrokerId, BrokerOrder } from '../../../shared/broker-records';
import type { ManualOrderRequest } from '../../../shared/manual-orders';
import {
  MAX_SIGNALS,
  readSignalReference,
  toHoldingKey,
  type StrategySignal,
} from '../../../shared/python-strategy-signals';
import { createSignalFinder, listOwnedFills } from '../../../shared/signal-fills';
import { fillsAtOnce } from '../../../shared/strategy-order-rules';
import { hasOrderEnded } from '../../../shared/submitted-orders';
import { isSameSymbol } from '../../../shared/symbols';
import {
  cancelOrder,
  fetchDailyTrades,
  fetchPositions,
  fetchStrategySignals,
} from '../../foundation/api';
import { sleep } from '../../foundation/sleep';
import type { SignalExit } from './order-logic';

const CANCEL_POLL_MS = 250;
const MAX_CANCEL_POLLS = 20;

type ExitPlan =
  | { quantity: number; cancelled: BrokerOrder[] }
  | { refusal: 'noPosition' | 'alreadyExiting' | 'ordersWaiting' | 'cancelFailed' };

/** Reads the orders that matter to an exit. `signals` are those of all strategies. */
async function readOrders(
  symbol: string,
  { side, strategyId }: SignalExit,
  signals: StrategySignal[],
) {
  const trades = await fetchDailyTrades({ forceRefresh: true });
  const findSignal = createSignalFinder(trades, signals);
  const open = trades.openOrders.filter(
    (order) => isSameSymbol(order.symbol, symbol) && !hasOrderEnded(order.status),
  );
  const findOwn = (kind: StrategySignal['kind']) =>
    open.filter((order) => {
      const signal = findSignal(order);
      return signal?.strategyId === strategyId && signal.kind === kind;
    });
  const isUnfilled = (id: BrokerOrder['parentId']) =>
    open.some(({ orderId, filled }) => orderId === id && filled === 0);
  return {
    /** The strategy's entry orders, with their exits. */
    waiting: findOwn('entry'),
    /** Sent from its earlier exit signals. */
    exits: findOwn('exit'),
    /** The exits of other strategies' filled entries. */
    foreignExits: open.filter((order) => {
      const signal = findSignal(order);
      const isExit = signal?.kind === 'entry' && signal.side !== side;
      const closes = order.action === side.toUpperCase() && !isUnfilled(order.parentId);
      return isExit && closes && signal.strategyId !== strategyId;
    }),
    fills: listOwnedFills(symbol, trades, signals).filter(
      ({ signal }) => signal?.strategyId === strategyId,
    ),
  };
}

function countUnfilledShares(orders: BrokerOrder[], side: SignalExit['side']): number {
  return orders
    .filter(({ action }) => action === side.toUpperCase())
    .reduce((sum, { totalQuantity, filled }) => sum + totalQuantity - filled, 0);
}

/**
 * Returns the whole shares that an order on this side would close, none in another account. `hidden`
 * ones balance others' shares, so the account's position doesn't show them.
 */
async function readClosableShares(
  symbol: string,
  side: SignalExit['side'],
  heldIn: StrategySignal['heldIn'],
  hidden: number,
): Promise<number> {
  const account = await fetchPositions({ forceRefresh: true });
  if (heldIn && heldIn !== toHoldingKey(account, symbol)) return 0;
  const held =
    account.positions.find((position) => isSameSymbol(position.symbol, symbol))?.position ?? 0;
  return Math.max(0, Math.floor((side === 'sell' ? held : -held) + hidden));
}

/** Returns whether the orders are gone. */
async function cancelAndWait(
  orders: BrokerOrder[],
  readRemaining: () => Promise<BrokerOrder[]>,
): Promise<boolean> {
  // Trust the open orders, not the cancel replies: cancelling one exit may cancel the other.
  await Promise.allSettled(orders.map(({ orderId }) => cancelOrder(orderId)));
  let remaining = await readRemaining();
  for (let poll = 1; remaining.length > 0 && poll < MAX_CANCEL_POLLS; poll += 1) {
    await sleep(CANCEL_POLL_MS);
    remaining = await readRemaining();
  }
  // A broker may keep listing an order long after it accepted the cancel.
  return remaining.every(({ status }) => /^pending_?cancel$/i.test(status));
}

/**
 * Returns the quantity to send, or why nothing may be sent. Cancels the orders that this one
 * replaces, and calls `onCancel` first. Throws if the broker can't be read.
 */
export async function prepareSignalExit(
  request: ManualOrderRequest,
  exit: SignalExit,
  broker: BrokerId,
  onCancel: () => void,
): Promise<ExitPlan> {
  const { symbol, quantity: requested, orderRef } = request;
  const signals = await fetchStrategySignals({ limit: MAX_SIGNALS });
  // Orders before the position, so that an order which fills in between shows in the position.
  const orders = await readOrders(symbol, exit, signals);
  const { signalId } = readSignalReference(orderRef);
  const signal = signals.find(({ id }) => id === signalId);
  const ignored = signal?.ignoredShares ?? 0;
  const hidden = Math.max(0, exit.side === 'sell' ? -ignored : ignored);
  const readHeld = () => readClosableShares(symbol, exit.side, signal?.heldIn, hidden);
  const held = await readHeld();

  // The strategy's stop or target may have filled since its signal. What is left isn't its own.
  const counted = signal?.countedFills;
  const closedSince = orders.fills
    .map(({ orderId, quantity }) => (counted ? quantity - (counted[orderId] ?? 0) : 0))
    .reduce((sum, shares) => sum + Math.max(0, exit.side === 'sell' ? -shares : shares), 0);
  const signalled = exit.quantity ?? held;
  const quantity = Math.min(requested, Math.max(requested, signalled) - closedSince, held);
  if (quantity <= 0) return { refusal: 'noPosition' };

  const strategyShares = Math.min(signalled - closedSince, held);
  // The strategy repeats its exit on every bar, even while a limit order for those shares is open.
  const exiting = countUnfilledShares(orders.exits, exit.side);
  if (exiting > 0 && quantity + exiting > strategyShares) return { refusal: 'alreadyExiting' };

  const findReplaced = ({ waiting, foreignExits }: typeof orders) =>
    quantity === held && hidden === 0 ? [...waiting, ...foreignExits] : waiting;
  const replaced = findReplaced(orders);
  if (replaced.length === 0) return { quantity, cancelled: [] };

  const canReplace = fillsAtOnce(request, broker, Date.now()) && quantity >= strategyShares;
  if (!canReplace) return { refusal: 'ordersWaiting' };

  onCancel();
  const areGone = await cancelAndWait(replaced, async () =>
    findReplaced(await readOrders(symbol, exit, signals)),
  );
  if (!areGone) return { refusal: 'cancelFailed' };
  // An exit may have filled before its cancel arrived. Other shares aren't sold in its place.
  const closedMeanwhile = Math.max(0, held - (await readHeld()));
  return quantity > closedMeanwhile
    ? { quantity: quantity - closedMeanwhile, cancelled: replaced }
    : { refusal: 'noPosition' };
}
