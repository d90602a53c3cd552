/** Rules for strategies' orders that several places apply. */
import type { BrokerId } from './broker-records';
import type { ManualOrderRequest } from './manual-orders';
import type { StrategyExecutionRecord } from './strategy-executions';
import { isCryptoPair } from './symbols';
import { isRegularSession } from './trading-calendar';

/** How long a strategy waits on a symbol after an order: its position may not show it sooner. */
export const ORDER_COOLDOWN_MS = 60_000;

/** Once the clock has been set back, an earlier order seems to lie ahead. It holds nothing up. */
export function isCoolingDown(orderedAt: number, now: number): boolean {
  return orderedAt <= now && now - orderedAt < ORDER_COOLDOWN_MS;
}

type Exit = Partial<Pick<StrategyExecutionRecord, 'payload' | 'position'>>;

/** Returns how many shares an exit leaves of the position, or null for an entry. */
function sharesLeft({ payload, position }: Exit): number | null {
  if (payload?.intent !== 'exit' || !position) return null;
  return Math.abs(position.quantity) - payload.quantity;
}

/** Whether an earlier exit already closes what a later one would. */
export function coversExit(earlier: Exit, later: Exit): boolean {
  const [left, wanted] = [sharesLeft(earlier), sharesLeft(later)];
  const isSameSide = earlier.payload?.side === later.payload?.side;
  return isSameSide && left !== null && wanted !== null && left <= wanted;
}

/**
 * Whether an exit may replace the orders that protect its position. Outside the regular session a
 * broker holds a market order until the open; the simulation fills it at any hour.
 */
export function fillsAtOnce(
  { symbol, orderType, lockCapturedPrice }: ManualOrderRequest,
  broker: BrokerId | undefined,
  now: number,
): boolean {
  // A price-locked order is a limit order, and may not fill.
  const isMarket = orderType === 'market' && !lockCapturedPrice;
  return isMarket && (broker === 'simulation' || isCryptoPair(symbol) || isRegularSession(now));
}
