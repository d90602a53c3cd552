/** Rules for strategy orders that server and page share. */
import type { BrokerId } from './broker-records';
import { brokerTraits } from './broker-traits';
import type { ManualOrderRequest } from './manual-orders';
import type { StrategyExecutionRecord } from './strategy-executions';
import { isCryptoPair } from './symbols';
import { isRegularSession } from './trading-calendar';
import { isRecent } from './recency';

/**
 * How long a strategy waits after an order in the same symbol, because the position may not include
 * the fill any sooner.
 */
export const ORDER_COOLDOWN_MS = 60_000;

/** Whether an order was sent less than the cooldown ago. */
export function isCoolingDown(orderedAt: number, now: number): boolean {
  return isRecent(orderedAt, ORDER_COOLDOWN_MS, now);
}

/** Returns the reference that identifies a strategy's order among the broker's orders and fills. */
export function makeOrderRef(executionKey: string): string {
  return `strategy:${executionKey}`;
}

/** Takes a reference of an order or of its exits. */
export function isOrderOf(strategyId: string, orderRef: string | null): boolean {
  return orderRef?.startsWith(makeOrderRef(`${strategyId}:`)) ?? false;
}

type Exit = Partial<Pick<StrategyExecutionRecord, 'payload' | 'position' | 'asksOnce'>>;

/** Returns how many shares an exit leaves of the position, or null for an entry. */
function sharesLeft({ payload, position }: Exit): number | null {
  if (payload?.intent !== 'exit' || !position) return null;
  return Math.abs(position.quantity) - payload.quantity;
}

/**
 * Whether an earlier exit already closes everything that a later one would. Both may have seen the
 * same position. So one that the strategy asks for only once is for further shares, if any are left.
 */
export function coversExit(earlier: Exit, later: Exit): boolean {
  const [left, wanted] = [sharesLeft(earlier), sharesLeft(later)];
  const isSameSide = earlier.payload?.side === later.payload?.side;
  return isSameSide && left !== null && wanted !== null && left <= (later.asksOnce ? 0 : wanted);
}

/**
 * Whether the exit of an evaluation is the one that it has led to already. Another window, or a
 * reloaded page, may see the position that this exit has left, and sell the same part of it again.
 */
export function repeatsExit(earlier: Exit, later: Exit): boolean {
  const isSameSide = earlier.payload?.side === later.payload?.side;
  const [sold = 0, wanted = Infinity] = [earlier.payload?.quantity, later.payload?.quantity];
  return coversExit(earlier, later) || (isSameSide && wanted <= sold);
}

type FillTerms = Pick<ManualOrderRequest, 'symbol' | 'orderType' | 'lockCapturedPrice'>;

/** A price-locked order is a limit order, and may not fill. */
const isMarketOrder = ({ orderType, lockCapturedPrice }: FillTerms) =>
  orderType === 'market' && !lockCapturedPrice;

/**
 * Whether an exit may replace the orders that protect its position. Outside the regular session most
 * brokers hold a market order until the open.
 */
export function fillsAtOnce(order: FillTerms, broker: BrokerId | undefined, now: number): boolean {
  const isAlwaysOpen =
    isCryptoPair(order.symbol) ||
    (broker !== undefined && brokerTraits[broker].extendedHours.includes('market'));
  return isMarketOrder(order) && (isAlwaysOpen || isRegularSession(now));
}

/** Whether the broker holds the order until the market opens, and then fills it at any price. */
export function waitsForOpen(order: FillTerms, broker: BrokerId | undefined, now: number): boolean {
  return isMarketOrder(order) && !fillsAtOnce(order, broker, now);
}
