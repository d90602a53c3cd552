import { outcomeOf } from '../../shared/errors';
import { countShares, coverOf, toStopReference, wholeShares } from '../../shared/exit-cover';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { etDateOf } from '../../shared/market-time';
import type { StopLossState } from '../../shared/position-exits';
import { roomBeyondTrigger } from '../../shared/price-decimals';
import { judgeSubmission } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import { readWhole } from '../open-account';
import { roundToTick } from '../order-prices';
import { countLacking, type Protection, type ProtectiveExit } from '../protection';
import type { BrokerAccount } from '../types';
import { isChanging } from './closing-orders';

type ExitTerms = ProtectiveExit['order'];

/** Returns null for a trailing stop, which can only be placed on the broker's own platform. */
function makeStopOrder(
  { symbol, action, orderType, auxPrice, lmtPrice, tif, outsideRth, orderRef }: ExitTerms,
  quantity: number,
): ManualOrderPayload | null {
  if (!orderType?.startsWith('STP') || !auxPrice) return null;
  const side = action === 'SELL' ? 'sell' : 'buy';
  const room = roomBeyondTrigger(auxPrice);
  return {
    symbol,
    side,
    orderType: 'stop',
    quantity,
    stopPrice: auxPrice,
    limitPrice: lmtPrice || roundToTick(side === 'sell' ? auxPrice - room : auxPrice + room),
    referencePrice: null,
    capturedPrice: null,
    lockCapturedPrice: false,
    outsideRth: outsideRth ?? false,
    tif: tif ?? 'DAY',
    takeProfitPercent: null,
    takeProfitPrice: null,
    stopLossPercent: null,
    stopLossTriggerPrice: null,
    stopLossLimitPrice: null,
    stopLossQuantity: null,
    clientTag: null,
    // Keeps the order recognizable as the strategy's.
    orderRef: toStopReference(orderRef ?? 'STOP'),
  };
}

/** Returns whether the broker has taken the stop-loss. Rejects if that isn't known. */
async function placeStop(
  account: BrokerAccount,
  { role, order: terms }: ProtectiveExit,
  quantity: number,
): Promise<boolean> {
  const order = role === 'stop-loss' && quantity > 0 && makeStopOrder(terms, quantity);
  if (!order) return false;
  try {
    return !judgeSubmission(await account.submitOrder(order)).isRefused;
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
  const { symbol, action } = exits[0]!.order;
  const { account: snapshot, trades } = await readWhole(account);
  const { positions } = snapshot;
  const openOrders = trades.openOrders.filter((order) => isSameSymbol(order.symbol, symbol));
  const holdings = { positions, openOrders };
  const cover = coverOf(holdings, symbol, action === 'SELL' ? 'sell' : 'buy');
  if (cover.leaving > 0 || openOrders.some(isChanging)) return null;

  const position = positions.find((one) => isSameSymbol(one.symbol, symbol));
  /** The user decides about a position that has changed since, and about yesterday's. */
  const isCurrent = exits.every(
    ({ displacedAt, averageCost, held }) =>
      etDateOf(displacedAt) === etDateOf(now()) &&
      (averageCost === position?.averageCost || cover.held > held),
  );
  let bare = isCurrent ? wholeShares(cover.held - countShares(cover.exits)) : 0;
  const lacking = countLacking(exits, holdings);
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
