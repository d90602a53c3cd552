import type { Check, Evidence } from '.';
import { levelOf, type ClientStrategyPlan, type EntryPlan } from '../people/client-strategies';
import type { Fill } from './ledger';
import { findMatchTime, findStrategy, isByHand } from './references';

/** How old the price may be on which a strategy acts. */
const MAX_AGE_MS = 60_000;
const SAMPLE_MS = 10_000;

/** Every order of a strategy has a reason in its plan, and exists once. */
export const checkOrders: Check = (evidence) => {
  const { plan, fills } = evidence;
  const faults: string[] = [];
  const entries = new Map<string, Fill[]>();
  for (const fill of fills) {
    const { orderId, symbol, side } = fill;
    const orderRef = fill.orderRef ?? '';
    if (isByHand(orderRef)) continue;
    const strategy = findStrategy(plan.strategies, orderRef);
    if (strategy?.symbol !== symbol) {
      faults.push(`Nobody asked for the order ${orderId} in ${symbol} (${orderRef}).`);
    } else if (side === 'buy') {
      entries.set(orderRef, [...(entries.get(orderRef) ?? []), fill]);
    }
  }
  for (const [orderRef, parts] of entries) {
    const strategy = findStrategy(plan.strategies, orderRef)!;
    faults.push(...checkEntry(strategy, orderRef, parts, evidence));
  }
  return faults;
};

function checkEntry(
  strategy: ClientStrategyPlan,
  orderRef: string,
  parts: readonly Fill[],
  { market, startTime }: Evidence,
): string[] {
  if (strategy.kind !== 'entry') return [`${orderRef} bought, but was only to close positions.`];
  const { symbol, side, size } = strategy;
  const faults: string[] = [];
  const ids = new Set(parts.map(({ orderId }) => orderId));
  if (ids.size > 1) faults.push(`${orderRef} was sent ${ids.size} times.`);

  const level = levelOf(strategy, market.priceAt(symbol, startTime));
  const matchedAt = findMatchTime(orderRef);
  const prices = listPrices(matchedAt, (time) => market.priceAt(symbol, time));
  if (!prices.some((price) => isBeyond(strategy, price, level)))
    faults.push(`${orderRef} bought, but the price wasn't ${side} ${level}.`);

  const bought = parts.reduce((sum, { quantity }) => sum + quantity, 0);
  const isWanted =
    'shares' in size
      ? bought === size.shares
      : // Sized by the price of the match.
        prices.some((price) => bought === Math.floor(size.cash / price));
  if (!isWanted) faults.push(`${orderRef} bought ${bought} shares, not ${JSON.stringify(size)}.`);
  return faults;
}

const isBeyond = ({ side }: EntryPlan, price: number, level: number) =>
  side === 'above' ? price > level : price < level;

/** The prices of the last minute. */
function listPrices(time: number, priceAt: (time: number) => number): number[] {
  const last = Math.floor(time / SAMPLE_MS) * SAMPLE_MS;
  return Array.from({ length: MAX_AGE_MS / SAMPLE_MS }, (_, index) =>
    priceAt(last - index * SAMPLE_MS),
  );
}
