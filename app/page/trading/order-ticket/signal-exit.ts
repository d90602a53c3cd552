/**
 * Prepares the order of a Python strategy's exit signal. The entry's take-profit and stop-loss rest
 * at the broker; left open after the exit, they would open a position in the opposite direction.
 */
import type { BrokerOrder } from '../../../shared/broker-records';
import type { ManualOrderRequest } from '../../../shared/manual-orders';
import {
  MAX_SIGNALS,
  signalIdOfOrder,
  type StrategySignal,
} from '../../../shared/python-strategy-signals';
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
  | { quantity: number }
  | { refusal: 'noPosition' | 'alreadyExiting' | 'ordersWaiting' | 'cancelFailed' };

/** The kind of each of a strategy's signals, by id. */
type SignalKinds = Map<string | undefined, StrategySignal['kind']>;

async function readSignalKinds(strategyId: string | null): Promise<SignalKinds> {
  const signals = strategyId ? await fetchStrategySignals({ strategyId, limit: MAX_SIGNALS }) : [];
  return new Map(signals.map(({ id, kind }) => [id, kind]));
}

/**
 * Returns the strategy's open orders. Those `waiting` name an entry signal, themselves or through
 * their parent; the `exits` were sent from an exit signal.
 */
async function readOpenOrders(symbol: string, kinds: SignalKinds) {
  const { openOrders, completedOrders } = await fetchDailyTrades({ forceRefresh: true });
  const kindOf = (order: BrokerOrder) => kinds.get(signalIdOfOrder(order));
  const namesEntry = (order: BrokerOrder) => kindOf(order) === 'entry';
  const entryOrderIds = new Set(
    [...openOrders, ...completedOrders].filter(namesEntry).map(({ orderId }) => orderId),
  );
  const open = openOrders.filter(
    (order) => isSameSymbol(order.symbol, symbol) && !hasOrderEnded(order.status),
  );
  return {
    waiting: open.filter(
      (order) =>
        namesEntry(order) || (order.parentId !== null && entryOrderIds.has(order.parentId)),
    ),
    exits: open.filter((order) => kindOf(order) === 'exit'),
  };
}

function countUnfilledShares(orders: BrokerOrder[], side: SignalExit['side']): number {
  return orders
    .filter(({ action }) => action === side.toUpperCase())
    .reduce((sum, { totalQuantity, filled }) => sum + totalQuantity - filled, 0);
}

/** Returns the whole shares that an order on this side would close. */
async function readClosableShares(symbol: string, side: SignalExit['side']): Promise<number> {
  const { positions } = await fetchPositions({ forceRefresh: true });
  const held = positions.find((position) => isSameSymbol(position.symbol, symbol))?.position ?? 0;
  return Math.max(0, Math.floor(side === 'sell' ? held : -held));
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
 * Returns the quantity to send, or why nothing may be sent. Cancels the strategy's waiting orders
 * if this order replaces them, and calls `onCancel` first. Throws if the broker can't be read.
 */
export async function prepareSignalExit(
  { symbol, quantity: requested, orderType, lockCapturedPrice }: ManualOrderRequest,
  exit: SignalExit,
  onCancel: () => void,
): Promise<ExitPlan> {
  const kinds = await readSignalKinds(exit.strategyId);
  // Orders before the position, so that an order which fills in between shows in the position.
  const { waiting, exits } = await readOpenOrders(symbol, kinds);
  const held = await readClosableShares(symbol, exit.side);
  if (held === 0) return { refusal: 'noPosition' };
  const quantity = Math.min(requested, held);
  const strategyShares = Math.min(exit.quantity ?? held, held);
  // The strategy repeats its exit on every bar, also while a limit order for those shares rests.
  const exiting = countUnfilledShares(exits, exit.side);
  if (exiting > 0 && quantity + exiting > strategyShares) return { refusal: 'alreadyExiting' };
  if (waiting.length === 0) return { quantity };

  // A price-locked order is a limit order, and may not fill.
  const fillsAtOnce = orderType === 'market' && !lockCapturedPrice;
  if (!fillsAtOnce || quantity < strategyShares) return { refusal: 'ordersWaiting' };

  onCancel();
  const readWaiting = async () => (await readOpenOrders(symbol, kinds)).waiting;
  const areGone = await cancelAndWait(waiting, readWaiting);
  if (!areGone) return { refusal: 'cancelFailed' };
  // An exit may have filled before its cancel arrived. Other shares aren't sold in its place.
  const closedMeanwhile = Math.max(0, held - (await readClosableShares(symbol, exit.side)));
  return quantity > closedMeanwhile
    ? { quantity: quantity - closedMeanwhile }
    : { refusal: 'noPosition' };
}
