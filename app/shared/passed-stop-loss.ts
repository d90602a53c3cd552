import type { ManualOrderRequest } from './manual-orders';

/** Returns the price at which the entry would fill, now or later. */
function findEntryPrice(order: ManualOrderRequest, marketPrice: number): number {
  const { side, orderType, stopPrice, lockCapturedPrice, capturedPrice } = order;
  if (orderType === 'stop') return stopPrice ?? marketPrice;
  const limit = orderType === 'limit' ? order.limitPrice : lockCapturedPrice && capturedPrice;
  if (!limit) return marketPrice;
  return side === 'buy' ? Math.min(limit, marketPrice) : Math.max(limit, marketPrice);
}

/**
 * Returns the stop-loss price of an entry if the market has passed it, else null: the shares would be
 * sold as soon as they are bought, or the stop-limit order couldn't fill.
 */
export function findPassedStopLoss(order: ManualOrderRequest, marketPrice: number): number | null {
  const stop = order.enableStopLoss ? order.stopLoss?.triggerPrice : null;
  if (!stop) return null;
  const price = findEntryPrice(order, marketPrice);
  return (order.side === 'buy' ? stop >= price : stop <= price) ? stop : null;
}
