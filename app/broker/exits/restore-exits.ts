import { outcomeOf } from '../../shared/errors';
import {
  countShares,
  coverOf,
  sideOf,
  toStopReference,
  wholeShares,
} from '../../shared/exit-cover';
import { etDateOf } from '../../shared/market-time';
import type { StopLossState } from '../../shared/position-exits';
import { judgeSubmission } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import { buildManualOrderRequest } from '../manual-order';
import { readHoldings } from '../open-account';
import { computeStopLoss } from '../order-prices';
import { countLacking, type Protection, type ProtectiveExit } from '../protection';
import type { BrokerAccount } from '../types';
import { isChanging } from './closing-orders';

/** Returns whether the broker has taken the stop-loss. Rejects if that isn't known. */
async function placeStop(
  account: BrokerAccount,
  { role, order }: ProtectiveExit,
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

export interface RestoreTools {
  protection: Pick<Protection, 'settle'>;
  now: () => number;
}

/**
 * Puts displaced stop-losses back for the shares that lack them and that no other order closes. All exits
 * must be for the same symbol and side. A take-profit isn't put back, since it wouldn't end with the new
 * stop-loss. Returns null while a market order, or one that is being cancelled, may still close the
 * shares: look again later.
 */
export async function restoreExits(
  account: BrokerAccount,
  exits: readonly ProtectiveExit[],
  { protection, now }: RestoreTools,
): Promise<StopLossState | null> {
  const { order } = exits[0]!;
  const { symbol } = order;
  const isHere = (one: { symbol: string }) => isSameSymbol(one.symbol, symbol);
  const holdings = await readHoldings(account);
  const cover = coverOf(holdings, symbol, sideOf(order));
  if (cover.leaving > 0 || holdings.openOrders.filter(isHere).some(isChanging)) return null;

  const position = holdings.positions.find(isHere);
  /** The user decides about a position that has changed since, and about yesterday's. */
  const isCurrent = exits.every(
    ({ displacedAt, averageCost, held }) =>
      etDateOf(displacedAt) === etDateOf(now()) &&
      (averageCost === position?.averageCost || cover.held > held),
  );
  let bare = isCurrent ? wholeShares(cover.held - countShares(cover.exits)) : 0;
  /** The stop-loss of a cancelled or changed entry protects what that has bought, and no more. */
  const limit = (exit: ProtectiveExit): ProtectiveExit => {
    const { entryFilled, quantity, order } = exit;
    if (entryFilled === undefined) return exit;
    const boughtToday = holdings.executions
      .filter(({ orderId }) => String(orderId) === String(order.parentId))
      .reduce((sum, fill) => sum + fill.quantity, 0);
    // After a change, it goes on covering them itself.
    const covered = cover.exits.find(({ orderId }) => orderId === order.orderId)?.remaining ?? 0;
    const bought = Math.max(entryFilled, boughtToday) - covered;
    return { ...exit, quantity: Math.min(quantity, Math.max(0, bought)) };
  };
  const lacking = countLacking(exits.map(limit), holdings);
  const missing: ProtectiveExit[] = [];
  for (const exit of lacking) {
    const placed = Math.min(exit.quantity, bare);
    const left = exit.quantity - ((await placeStop(account, exit, placed)) ? placed : 0);
    bare -= exit.quantity - left;
    if (left > 0) missing.push({ ...exit, quantity: left });
  }
  protection.settle(exits, missing);
  const hasStop = (list: readonly ProtectiveExit[]) =>
    list.some(({ role, quantity }) => role === 'stop-loss' && quantity > 0);
  if (hasStop(missing)) return 'missing';
  return hasStop(lacking) ? 'restored' : 'kept';
}
