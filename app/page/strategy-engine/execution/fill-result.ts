import type { BrokerExecution } from '../../../shared/broker-records';
import type { OrderSide } from '../../../shared/manual-orders';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isSameSymbol } from '../../../shared/symbols';
import { referenceOf } from './records';

const changeBy = ({ action, quantity }: BrokerExecution) =>
  action === 'BUY' ? quantity : -quantity;

const isOfSide = ({ action }: BrokerExecution, side: OrderSide | undefined) =>
  side === (action === 'BUY' ? 'buy' : 'sell');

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
  const isBracketExit = !isOfSide(fill, payload.side);
  const isClosingOrder = !isBracketExit && (position?.quantity ?? 0) * changeBy(fill) < 0;
  return fills
    .filter((one) => isSameSymbol(one.symbol, fill.symbol))
    .map((one) => ({ one, time: Date.parse(one.execTime) }))
    .filter(({ one, time }) => {
      const isOpposite = one.action !== fill.action;
      // The broker's clock may differ.
      const isSince = time >= sentAt || one.orderRef?.startsWith(reference!);
      const isBefore = time < filledAt || (time === filledAt && isBracketExit && isOpposite);
      // The position may already lack the shares of an exit that gave way to this order: at Alpaca,
      // their fill has the time of its cancellation.
      return isSince && isBefore && (isOpposite || !isClosingOrder);
    })
    .toSorted((first, next) => first.time - next.time)
    .map(({ one }) => one);
}

/**
 * Returns the realized P&L of a strategy's fill, for brokers that don't report it: against the average
 * cost of all shares held, as brokers count. That is the cost when the order was sent, changed by the
 * fills since. `fills` are all of the day. Returns null if the cost isn't known.
 */
export function computeFillResult(
  fill: BrokerExecution,
  order: StrategyExecutionRecord,
  fills: readonly BrokerExecution[],
): number | null {
  const { payload, position } = order;
  let held = position?.quantity ?? 0;
  let cost = held === 0 ? 0 : (position?.averageCost ?? null);
  for (const one of listFillsBefore(fill, order, fills)) {
    const after = held + changeBy(one);
    if (held * after <= 0) cost = one.price;
    else if (cost !== null && Math.abs(after) > Math.abs(held))
      cost = (held * cost + changeBy(one) * one.price) / after;
    held = after;
  }
  if (held * changeBy(fill) >= 0) {
    const isEntry = isOfSide(fill, payload.side) && payload.intent !== 'exit';
    return isEntry ? 0 : null;
  }
  if (cost === null || !(fill.price > 0)) return null;
  return Math.min(fill.quantity, Math.abs(held)) * (fill.price - cost) * Math.sign(held);
}
