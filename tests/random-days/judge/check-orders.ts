import type { Check } from '.';
import { levelOf, type EntryPlan } from '../people/client-strategies';
import type { Fill } from './ledger';

/** A price may be this old when its order fills: a strategy sees it, checks again and sends. */
const MAX_AGE_MS = 60_000;
const SAMPLE_MS = 10_000;

/** Every order of a strategy has a reason in its plan, and exists once. */
export const checkOrders: Check = ({ plan, fills, market, startTime }) => {
  const faults: string[] = [];
  const orders = new Map<string, Set<string>>();
  for (const fill of fills) {
    const { orderRef, orderId, side, symbol, time } = fill;
    // Exits of a bracket carry the reference of their entry.
    if (orderRef?.startsWith('strategy:') && side === 'buy')
      orders.set(orderRef, (orders.get(orderRef) ?? new Set()).add(orderId));
    const [, id = ''] = /^strategy:(\w+):/.exec(orderRef ?? '') ?? [];
    const strategy = plan.strategies[Number(id.slice(1)) - 1];
    if (!strategy) {
      faults.push(`Nobody asked for the order ${orderId} (${orderRef}).`);
      continue;
    }
    if (strategy.symbol !== symbol)
      faults.push(`${id} is for ${strategy.symbol}, but traded ${symbol}.`);
    if (side === 'sell') continue;
    if (strategy.kind !== 'entry') faults.push(`${id} only closes positions, but bought.`);
    else {
      const level = levelOf(strategy, market.priceAt(symbol, startTime));
      if (!wasBeyond(strategy, level, fill, (at) => market.priceAt(symbol, at)))
        faults.push(
          `${id} bought at ${new Date(time).toISOString()}, but the price wasn't ${strategy.side} ${level}.`,
        );
      const wanted =
        'shares' in strategy.size
          ? strategy.size.shares
          : Math.floor(strategy.size.cash / fill.price);
      if (Math.abs(fill.quantity - wanted) > ('shares' in strategy.size ? 0 : 1 + wanted * 0.05))
        faults.push(`${id} bought ${fill.quantity} shares, not ${wanted}.`);
    }
  }
  for (const [reference, ids] of orders) {
    if (ids.size > 1) faults.push(`The order ${reference} was sent ${ids.size} times.`);
  }
  return faults;
};

function wasBeyond(
  { side }: EntryPlan,
  level: number,
  { time }: Fill,
  priceAt: (time: number) => number,
): boolean {
  const last = Math.floor(time / SAMPLE_MS) * SAMPLE_MS;
  for (let at = last; at >= time - MAX_AGE_MS; at -= SAMPLE_MS) {
    const price = priceAt(at);
    if (side === 'above' ? price > level : price < level) return true;
  }
  return false;
}
