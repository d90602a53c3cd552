import type { BrokerOrder } from '../../shared/broker-records';
import { UnansweredError } from '../../shared/errors';
import { countExitShares, isStopOrder, toStopReference } from '../../shared/exit-orders';
import type { ManualOrderPayload, OrderSide } from '../../shared/manual-orders';
import { roomBeyondTrigger } from '../../shared/price-decimals';
import { judgeSubmission } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import type { OpenAccount } from '../open-account';
import { roundToTick } from '../order-prices';
import { renewReference } from '../providers/alpaca/order-reference';
import {
  countClosable,
  findClosingOrders,
  findReference,
  isLeaving,
  isMarketOrder,
} from './closing-orders';

/** The stop-losses that gave way to an exit. */
export interface LostStops {
  symbol: string;
  /** Of the exit, and of the stop-losses. */
  side: OrderSide;
  /** `remaining` are the shares that each has given up. */
  stops: readonly BrokerOrder[];
}

/** A trailing stop can only be placed on the broker's own platform. */
const canPlace = ({ orderType, auxPrice }: BrokerOrder) =>
  orderType.startsWith('STP') && auxPrice !== null;

function makeStopOrder(
  { symbol, side }: LostStops,
  { auxPrice, lmtPrice, tif, outsideRth }: BrokerOrder,
  quantity: number,
  orderRef: string,
): ManualOrderPayload {
  const trigger = auxPrice!;
  const room = roomBeyondTrigger(trigger);
  return {
    symbol,
    side,
    orderType: 'stop',
    quantity,
    stopPrice: trigger,
    limitPrice: lmtPrice || roundToTick(side === 'sell' ? trigger - room : trigger + room),
    referencePrice: null,
    capturedPrice: null,
    lockCapturedPrice: false,
    outsideRth,
    tif,
    takeProfitPercent: null,
    takeProfitPrice: null,
    stopLossPercent: null,
    stopLossTriggerPrice: null,
    stopLossLimitPrice: null,
    stopLossQuantity: null,
    clientTag: null,
    orderRef,
  };
}

/**
 * Puts stop-losses back for the shares that are still held and that no other order closes. With
 * `exiting`, a market order still closes them, or the outcome of a stop-loss isn't known; look again
 * later.
 */
export async function restoreStops(
  account: OpenAccount,
  lost: LostStops,
  now: number,
): Promise<'notNeeded' | 'exiting' | 'restored' | 'missing'> {
  const { symbol, side, stops } = lost;
  // Orders before the position, so that an order which fills in between shows in the position.
  const trades = await account.getDailyTrades();
  const { positions } = await account.getPositions();
  const position = positions.find((held) => isSameSymbol(held.symbol, symbol))?.position ?? 0;
  const held = countClosable(side, position);
  if (held === 0) return 'notNeeded';
  const open = trades.openOrders.filter((order) => isSameSymbol(order.symbol, symbol));
  const closing = findClosingOrders(side, open).filter((order) => !isLeaving(order));
  if (closing.some(isMarketOrder)) return 'exiting';

  if (stops.length === 0) return 'notNeeded';
  let bare = held - countExitShares(closing);
  if (bare <= 0) return closing.some(isStopOrder) ? 'notNeeded' : 'missing';
  for (const stop of stops) {
    const quantity = Math.min(Math.floor(stop.remaining), bare);
    if (quantity < 1) continue;
    if (!canPlace(stop)) return 'missing';
    // Keeps the order recognizable as the strategy's.
    const reference = toStopReference(findReference(stop, trades) ?? 'STOP');
    // Alpaca takes no reference twice, and this stop-loss may have been put back before.
    const orderRef = account.broker === 'alpaca' ? renewReference(reference, now) : reference;
    try {
      const result = await account.submitOrder(makeStopOrder(lost, stop, quantity, orderRef));
      if (judgeSubmission(result).isRefused) return 'missing';
    } catch (error) {
      return error instanceof UnansweredError ? 'exiting' : 'missing';
    }
    bare -= quantity;
  }
  return 'restored';
}
