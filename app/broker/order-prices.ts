/** The take-profit and stop-loss prices of a bracket order. */
import { codedText } from '../shared/coded-texts';
import { InvalidInputError } from '../shared/errors';
import type { ManualOrderPayload, OrderSide } from '../shared/manual-orders';
import { roomBeyondTrigger, roundToTick, STOP_ROOM_PERCENT } from '../shared/price-decimals';

/** Moves the entry price by a percentage: up for 1, down for -1. Null if either is missing. */
function moveByPercent(
  entryPrice: number | null,
  percent: number | null,
  direction: number,
): number | null {
  if (!entryPrice || !percent || percent < 0) return null;
  return roundToTick(entryPrice * (1 + (direction * percent) / 100));
}

/** Where the profit goes, and a stop order's limit: up for a buyer, down for a seller. */
const directionOf = (side: OrderSide) => (side === 'buy' ? 1 : -1);

/** Returns the limit of a stop order that may fill so many percent beyond its trigger. Null if either is missing. */
export const moveBeyond = (side: OrderSide, trigger: number | null, percent: number | null) =>
  moveByPercent(trigger, percent, directionOf(side));

/** Returns the take-profit price. An explicit price takes precedence over a percentage. */
export function computeDirectionalTakeProfit(
  side: OrderSide,
  entryPrice: number | null,
  { percent, targetPrice }: { percent: number | null; targetPrice: number | null },
): number | null {
  return roundToTick(targetPrice) ?? moveByPercent(entryPrice, percent, directionOf(side));
}

interface StopLossTerms {
  percent: number | null;
  triggerPrice: number | null;
  limitPrice: number | null;
  limitPercent?: number | null;
}

/**
 * Returns the trigger and limit of a stop-loss. The default limit is a little beyond the trigger,
 * so that the exit fills in a moving market.
 */
export function computeDirectionalStopLoss(
  side: OrderSide,
  entryPrice: number | null,
  terms: StopLossTerms,
): { triggerPrice: number; limitPrice: number } | null {
  const direction = -directionOf(side);
  const triggerPrice =
    roundToTick(terms.triggerPrice) ?? moveByPercent(entryPrice, terms.percent, direction);
  if (triggerPrice === null) return null;
  const room = roomBeyondTrigger(triggerPrice, terms.limitPercent ?? undefined);
  const limitPrice =
    roundToTick(terms.limitPrice) ??
    roundToTick(triggerPrice + direction * room) ??
    // Never above the trigger, where it wouldn't fill.
    Math.min(0.01, triggerPrice);
  return { triggerPrice, limitPrice };
}

type PricedOrder = Pick<ManualOrderPayload, 'orderType' | 'side' | 'stopPrice' | 'limitPrice'>;

/**
 * Returns an order's prices after a change of its price, which is the trigger of a stop order. Its limit
 * stays unless the trigger would come so near that the order might not fill; then it moves along at its
 * old offset.
 */
export function changePrice(
  { orderType, side, stopPrice, limitPrice }: PricedOrder,
  price: number,
): Pick<PricedOrder, 'stopPrice' | 'limitPrice'> {
  switch (orderType) {
    case 'market':
      throw new InvalidInputError(codedText('MARKET_ORDER_HAS_NO_PRICE'));
    case 'limit':
      return { stopPrice, limitPrice: price };
    case 'stop': {
      if (stopPrice === null || limitPrice === null) return { stopPrice: price, limitPrice };
      const direction = directionOf(side);
      const offset = limitPrice - stopPrice;
      const room = Math.min(direction * offset, roomBeyondTrigger(price, STOP_ROOM_PERCENT));
      const moveTo = (limit: number) => roundToTick(limit) ?? Math.min(0.0001, price);
      const isTooNear = direction * (limitPrice - moveTo(price + direction * room)) < 0;
      return { stopPrice: price, limitPrice: isTooNear ? moveTo(price + offset) : limitPrice };
    }
  }
}
