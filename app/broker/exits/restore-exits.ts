import type { BrokerOrder } from '../../shared/broker-records';
import { outcomeOf } from '../../shared/errors';
import {
  countShares,
  coverOf,
  findEntry,
  sideOf,
  toStopReference,
  wholeShares,
} from '../../shared/exit-cover';
import type { StopLossState } from '../../shared/position-exits';
import { judgeSubmission } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import { buildManualOrderRequest } from '../manual-order';
import { readWhole } from '../open-account';
import { computeStopLoss } from '../order-prices';
import type { Closing, LostExit, Protection } from '../protection';
import type { BrokerAccount } from '../types';
import { isChanging } from './closing-orders';

/** Returns whether the broker has taken the stop-loss. Rejects if that isn't known. */
async function placeStop(
  account: BrokerAccount,
  { role, order }: LostExit,
  quantity: number,
): Promise<boolean> {
  const { symbol, orderType, auxPrice, lmtPrice, tif, outsideRth, orderRef } = order;
  // A trailing stop can only be placed on the broker's own platform.
  const canPlace = role === 'stop-loss' && orderType?.startsWith('STP') && auxPrice;
  if (!canPlace || quantity === 0) return false;
  const side = sideOf(order);
  const prices = { percent: null, triggerPrice: auxPrice, limitPrice: lmtPrice || null };
  const stop = {
    symbol,
    side,
    orderType: 'stop',
    quantity,
    tif,
    outsideRth,
    stopPrice: auxPrice,
    limitPrice: computeStopLoss(side === 'sell' ? 'buy' : 'sell', null, prices)?.limitPrice,
    // Keeps the order recognizable as the strategy's.
    orderRef: toStopReference(orderRef ?? 'STOP'),
  };
  try {
    const result = await account.submitOrder(buildManualOrderRequest(stop, Date.now()).payload);
    return !judgeSubmission(result).isRefused;
  } catch (error) {
    if (outcomeOf(error) === 'unknown') throw error;
    return false;
  }
}

/**
 * Puts a position's displaced stop-losses back for the shares that lack them and that no other order
 * closes. A take-profit isn't put back, since it wouldn't end with the new stop-loss. Returns null while a
 * market order, or one that is being cancelled, may still close the shares: look again later.
 */
export async function restoreExits(
  account: BrokerAccount,
  closing: Closing,
  protection: Pick<Protection, 'countDisplaced' | 'settle'>,
): Promise<StopLossState | null> {
  const reading = await readWhole(account);
  const { openOrders } = reading.trades;
  const { symbol } = closing;
  const holdings = { ...reading.account, openOrders };
  const { held, exits, leaving } = coverOf(holdings, symbol, sideOf(closing));
  const isUnsettled = (order: BrokerOrder) =>
    isSameSymbol(order.symbol, symbol) && isChanging(order);
  if (leaving > 0 || openOrders.some(isUnsettled)) return null;

  const displaced = protection.countDisplaced(reading, closing);
  let bare = wholeShares(held - countShares(exits));
  const missing: LostExit[] = [];
  for (const exit of displaced) {
    const placed = Math.min(exit.quantity, bare);
    const left = exit.quantity - ((await placeStop(account, exit, placed)) ? placed : 0);
    bare -= exit.quantity - left;
    // An entry that still works may buy more shares for it.
    if (left > 0 || findEntry(exit.order, openOrders)) missing.push({ ...exit, quantity: left });
  }
  protection.settle(reading.trades, closing, missing);
  const hasStop = (list: readonly LostExit[]) =>
    list.some(({ role, quantity }) => role === 'stop-loss' && quantity > 0);
  if (hasStop(missing)) return 'missing';
  return hasStop(displaced) ? 'restored' : 'kept';
}
