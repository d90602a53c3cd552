import type { Check } from '.';
import { findStrategy } from './check-orders';
import { rootOf } from './references';

/** The page's default, which nobody changes. */
const MAX_TRADES_PER_DAY = 5;
/** Two orders may be under way at once. */
const OVERLAP_MS = 5_000;

/** Live strategies stop entering after so many orders, of whichever window, broker state or kind. */
export const checkLimits: Check = ({ plan, fills }) => {
  const isLive = (orderRef: string) => findStrategy(plan.strategies, orderRef)?.mode === 'live';
  const orders = new Map<string, { time: number; isEntry: boolean }>();
  for (const { orderRef, time, side } of fills) {
    const reference = rootOf(orderRef);
    if (isLive(reference) && !orders.has(reference))
      orders.set(reference, { time, isEntry: side === 'buy' });
  }
  return [...orders].flatMap(([reference, { time, isEntry }]) => {
    const earlier = [...orders.values()].filter((other) => other.time < time - OVERLAP_MS);
    return isEntry && earlier.length >= MAX_TRADES_PER_DAY
      ? [`${reference} entered after ${earlier.length} orders of the day.`]
      : [];
  });
};
