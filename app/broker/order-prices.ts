/** The prices that an exchange takes, and those of the exits that belong to an order. */
import type { OrderSide } from '../shared/manual-orders';
import { priceDecimals } from '../shared/price-decimals';

/** Half a tick must round up although its double lies a trace below the half. */
const TRACE = 1e-7;

/** The nearest price that can be traded: at least one tick; null for what is no price at all. */
export function roundToTick(price: number | null): number | null {
  if (price === null || !(price > 0)) return null;
  const ticksPerDollar = 10 ** priceDecimals(price);
  return Math.max(1, Math.round(price * ticksPerDollar + TRACE)) / ticksPerDollar;
}

/** The entry price, moved by so many percent: up for 1, down for -1. Null without one of them. */
function moveByPercent(
  entryPrice: number | null,
  percent: number | null,
  direction: 1 | -1,
): number | null {
  if (!entryPrice || !percent || percent < 0) return null;
  return roundToTick(entryPrice * (1 + (direction * percent) / 100));
}

/** Where the profit goes: up for a buyer, down for a seller. */
const profitDirection = { buy: 1, sell: -1 } as const;
const lossDirection = { buy: -1, sell: 1 } as const;

/** The target of a take-profit. A price of its own counts before a percentage. */
export function computeTakeProfit(
  side: OrderSide,
  entryPrice: number | null,
  { percent, targetPrice }: { percent: number | null; targetPrice: number | null },
): number | null {
  return roundToTick(targetPrice) ?? moveByPercent(entryPrice, percent, profitDirection[side]);
}

export interface StopLossTerms {
  percent: number | null;
  triggerPrice: number | null;
  limitPrice: number | null;
}

export interface StopLossPrices {
  triggerPrice: number;
  limitPrice: number;
}

/**
 * The trigger of a stop-loss and the limit behind it. A limit that isn't given leaves the market
 * some room beyond the trigger, so that the exit fills while the price runs on.
 */
export function computeStopLoss(
  side: OrderSide,
  entryPrice: number | null,
  terms: StopLossTerms,
): StopLossPrices | null {
  const direction = lossDirection[side];
  const triggerPrice =
    roundToTick(terms.triggerPrice) ?? moveByPercent(entryPrice, terms.percent, direction);
  if (triggerPrice === null) return null;
  const room = Math.max(0.05, triggerPrice * 0.0002);
  const limitPrice =
    roundToTick(terms.limitPrice) ??
    roundToTick(triggerPrice + direction * room) ??
    // Never above the trigger: there it would not sell.
    Math.min(0.01, triggerPrice);
  return { triggerPrice, limitPrice };
}

/**
 * The limit of a stop order whose trigger moves. It stays, unless the trigger would pass it and the
 * order could no longer fill: then it moves along at its old distance.
 */
export function followTrigger(
  side: OrderSide,
  { triggerPrice, limitPrice }: StopLossPrices,
  newTrigger: number,
): number {
  const isPassed = side === 'buy' ? limitPrice < newTrigger : limitPrice > newTrigger;
  if (!isPassed) return limitPrice;
  const moved = newTrigger + limitPrice - triggerPrice;
  return roundToTick(moved) ?? Math.min(0.0001, newTrigger);
}
