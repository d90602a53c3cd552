import type { BrokerExecution } from '../../../shared/broker-records';
import { isOnSide } from '../../../shared/exit-cover';
import { etDateOf } from '../../../shared/market-time';
import { findSplit } from '../../../shared/split-ratio';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isSameSymbol } from '../../../shared/symbols';
import { referenceOf } from './records';

interface Trade {
  /** Negative for a sale. */
  change: number;
  price: number | null;
}

const toTrade = ({ action, quantity, price }: BrokerExecution): Trade => ({
  change: action === 'BUY' ? quantity : -quantity,
  price,
});

/** Returns the symbol's fills between an order and one of its fills, oldest first. */
function listFillsBefore(
  fill: BrokerExecution,
  order: StrategyExecutionRecord,
  fills: readonly BrokerExecution[],
): BrokerExecution[] {
  const { createdAt, payload, position } = order;
  const reference = referenceOf(order);
  const sentAt = Date.parse(createdAt);
  const filledAt = Date.parse(fill.execTime);
  const isBracketExit = !isOnSide(fill, payload.side);
  const isClosingOrder = !isBracketExit && (position?.quantity ?? 0) * toTrade(fill).change < 0;
  const isOpposite = (one: BrokerExecution) => one.action !== fill.action;
  const before = fills
    .filter((one) => isSameSymbol(one.symbol, fill.symbol))
    .map((one) => ({ one, time: Date.parse(one.execTime) }))
    .filter(({ one, time }) => {
      // The broker's clock may differ.
      const isSince = time >= sentAt || one.orderRef?.startsWith(reference!);
      return (
        isSince && (time < filledAt || (time === filledAt && isBracketExit && isOpposite(one)))
      );
    })
    .toSorted((first, next) => first.time - next.time)
    .map(({ one }) => one);
  // The position may already lack the shares of an exit that gave way to this order: at Alpaca, their
  // fill has the time of its cancellation. Sales change the cost only if a purchase follows.
  return isClosingOrder ? before.slice(0, before.findLastIndex(isOpposite) + 1) : before;
}

/** Returns what an order of an earlier day had found and bought by this morning, in today's shares. */
function listEarlierTrades(
  fill: BrokerExecution,
  order: StrategyExecutionRecord,
  before: readonly BrokerExecution[],
  previousClose: number | null,
): Trade[] {
  const { createdAt, payload, position } = order;
  // Shares from another broker may have come without their cost.
  const held = { change: position?.quantity ?? 0, price: position?.averageCost || null };
  if (etDateOf(createdAt) === etDateOf(fill.execTime)) return [held];
  const { side, quantity, referencePrice, limitPrice, stopPrice } = payload;
  const price = referencePrice ?? limitPrice ?? stopPrice ?? null;
  const isFilled =
    !isOnSide(fill, side) &&
    !before.some((one) => isOnSide(one, side) && one.orderRef === referenceOf(order));
  const entry = { change: side === 'buy' ? quantity : -quantity, price };
  // The order's own price may have been a bad print.
  const split = findSplit(position?.previousClose ?? price, previousClose);
  return [held, ...(isFilled ? [entry] : [])].map((trade) => ({
    change: trade.change * split,
    price: trade.price && trade.price / split,
  }));
}

/**
 * Returns the realized P&L of a strategy's fill, for brokers that don't report it: against the average
 * cost of all shares held, as brokers count. That is the cost when the order was sent, changed by the
 * fills since. `fills` are all of the day; `previousClose` is the last one before it. Returns null if
 * the cost isn't known.
 */
export function computeFillResult(
  fill: BrokerExecution,
  order: StrategyExecutionRecord,
  fills: readonly BrokerExecution[],
  previousClose: number | null,
): number | null {
  const before = listFillsBefore(fill, order, fills);
  const earlier = listEarlierTrades(fill, order, before, previousClose);
  let held = 0;
  let cost: number | null = null;
  for (const { change, price } of [...earlier, ...before.map(toTrade)]) {
    const after: number = held + change;
    if (held * after <= 0) cost = price;
    else if (cost !== null && price !== null && Math.abs(after) > Math.abs(held))
      cost = (held * cost + change * price) / after;
    held = after;
  }
  const { payload } = order;
  if (held * toTrade(fill).change >= 0) {
    const isEntry = isOnSide(fill, payload.side) && payload.intent !== 'exit';
    return isEntry ? 0 : null;
  }
  if (cost === null || !(fill.price > 0)) return null;
  return Math.min(fill.quantity, Math.abs(held)) * (fill.price - cost) * Math.sign(held);
}
