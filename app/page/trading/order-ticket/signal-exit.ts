/**
 * Prepares the order of a Python strategy's exit signal. The entry's take-profit and stop-loss rest
 * at the broker; left open after the exit, they would open a position in the opposite direction.
 */
import type { BrokerOrder } from '../../../shared/broker-records';
import type { ManualOrderRequest } from '../../../shared/manual-orders';
import { hasOrderEnded } from '../../../shared/submitted-orders';
import { isSameSymbol } from '../../../shared/symbols';
import {
  cancelOrder,
  fetchDailyTrades,
  fetchPositions,
  fetchStrategySignals,
} from '../../foundation/api';
import type { SignalExit } from './order-logic';

/** All that the server keeps. */
const MAX_SIGNALS = 500;
const CANCEL_POLL_MS = 250;
const MAX_CANCEL_POLLS = 20;

type ExitPlan = { quantity: number } | { refusal: 'noPosition' | 'ordersWaiting' | 'cancelFailed' };

async function readEntrySignalIds(strategyId: string | null): Promise<Set<string>> {
  const signals = strategyId ? await fetchStrategySignals({ strategyId, limit: MAX_SIGNALS }) : [];
  return new Set(signals.filter(({ kind }) => kind === 'entry').map(({ id }) => id));
}

/** Returns the open orders whose reference, or whose parent's, names one of the entry signals. */
async function readWaitingOrders(symbol: string, entryIds: Set<string>): Promise<BrokerOrder[]> {
  const { openOrders, completedOrders } = await fetchDailyTrades({ forceRefresh: true });
  // IB's bracket orders end in -TP and -SL.
  const namesEntry = ({ orderRef, clientOrderId }: BrokerOrder) =>
    [orderRef, clientOrderId].some((reference) =>
      entryIds.has(/^PYSTRAT-(.+?)(?:-TP|-SL)?$/.exec(reference ?? '')?.[1] ?? ''),
    );
  const entryOrderIds = new Set(
    [...openOrders, ...completedOrders].filter(namesEntry).map(({ orderId }) => orderId),
  );
  return openOrders.filter(
    (order) =>
      isSameSymbol(order.symbol, symbol) &&
      !hasOrderEnded(order.status) &&
      (namesEntry(order) || (order.parentId !== null && entryOrderIds.has(order.parentId))),
  );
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
    await new Promise((resolve) => setTimeout(resolve, CANCEL_POLL_MS));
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
  const entryIds = await readEntrySignalIds(exit.strategyId);
  // Orders before the position, so that an order which fills in between shows in the position.
  const waiting = await readWaitingOrders(symbol, entryIds);
  const held = await readClosableShares(symbol, exit.side);
  if (held === 0) return { refusal: 'noPosition' };
  const quantity = Math.min(requested, held);
  if (waiting.length === 0) return { quantity };

  // A price-locked order is a limit order, and may not fill.
  const fillsAtOnce = orderType === 'market' && !lockCapturedPrice;
  const strategyShares = Math.min(exit.quantity ?? held, held);
  if (!fillsAtOnce || quantity < strategyShares) return { refusal: 'ordersWaiting' };

  onCancel();
  const areGone = await cancelAndWait(waiting, () => readWaitingOrders(symbol, entryIds));
  if (!areGone) return { refusal: 'cancelFailed' };
  // An exit may have filled before its cancel arrived. Other shares aren't sold in its place.
  const closedMeanwhile = Math.max(0, held - (await readClosableShares(symbol, exit.side)));
  return quantity > closedMeanwhile
    ? { quantity: quantity - closedMeanwhile }
    : { refusal: 'noPosition' };
}
