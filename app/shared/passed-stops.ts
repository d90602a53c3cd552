import type { ManualOrderRequest } from './manual-orders';

type Entry = Pick<ManualOrderRequest, 'side' | 'orderType' | 'limitPrice' | 'stopPrice'>;

/** A limit order fills at the market's price if that is better than its own, a stop order if it is worse. */
function findEntryPrice(
  { side, orderType, limitPrice, stopPrice }: Entry,
  marketPrice: number | null,
): number | null {
  const own = { market: null, limit: limitPrice, stop: stopPrice }[orderType] ?? marketPrice;
  if (own === null || marketPrice === null) return own;
  const isLower = (side === 'buy') === (orderType === 'limit');
  return isLower ? Math.min(own, marketPrice) : Math.max(own, marketPrice);
}

/**
 * Whether an entry would fill where its stop-loss, with that trigger, sells at once. Unknown prices pass
 * nothing.
 */
export function isStopLossPassed(
  entry: Entry,
  trigger: number,
  marketPrice: number | null,
): boolean {
  const price = findEntryPrice(entry, marketPrice);
  if (price === null) return false;
  return entry.side === 'buy' ? trigger >= price : trigger <= price;
}
