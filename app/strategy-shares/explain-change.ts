import { etDateOf, etToInstant } from '../shared/market-time';
import { countAll, MIN_SHARES, sumFills, toWholeShares, type OrderFill } from './balance';
import { isSameOrder, type Ledger, type Reading } from './ledger';
import { findCost } from './splits';

/**
 * Explains shares that came or went while nobody looked, as when an order fills after the app was
 * closed: by the orders of that time, best by one of just that size, or by two that trade it together.
 */
export function explainChange(
  missing: number,
  ledger: Ledger,
  earlier: Ledger,
  now: Reading,
): OrderFill[] {
  if (Math.abs(missing) < MIN_SHARES) return [];
  const known = [...earlier.fills, ...earlier.resting, ...now.fills, ...now.resting];
  const isMissed = (date: string) => date >= earlier.date && date < now.date;
  const justSent = now.approved.filter(
    ({ cause, shares, time }) =>
      isMissed(etDateOf(time) ?? '') &&
      // It may never have been sent, and shares may have come from elsewhere.
      toWholeShares(missing) / shares >= 1 &&
      !known.some((order) => order.cause?.signalId === cause?.signalId),
  );
  const before = countAll(ledger.opening);
  const cost = (now.averageCost ?? 0) * now.shares - findCost(ledger) * before;
  // What is sold leaves the average cost as it is.
  const isCostKnown = now.fills.length === 0 && missing * before >= 0 && cost / missing > 0;
  // Either exit of a bracket may have closed the position.
  const rankOf = ({ cause, reason }: OrderFill) => {
    const isThis = (order: Reading['filled'][number]) =>
      order.cause?.signalId === cause?.signalId && order.reason === reason;
    return now.filled.some(isThis) ? 0 : reason === 'broker_take_profit' ? 2 : 1;
  };
  // At the latest: a deployment of this morning doesn't count the night's trades.
  const midnight = new Date(etToInstant(now.date)!).toISOString();
  const time = now.date === earlier.date ? now.time : midnight;
  // One that the broker lists as unfilled was only made smaller, or has ended without a trade.
  const mayHaveFilled = (order: OrderFill) => !now.unfilled.some(isSameOrder(order));
  const ended = [...ledger.resting.filter(mayHaveFilled), ...justSent]
    .toSorted((first, next) => rankOf(first) - rankOf(next))
    .map((order) => {
      const listed = [...now.resting, ...now.fills].filter(isSameOrder(order));
      const shares = toWholeShares(order.shares - sumFills(listed));
      return order.cause && order.cause.isEntry !== false && isCostKnown
        ? { ...order, shares, price: cost / missing, time }
        : { ...order, shares, isEstimated: true, time };
    });
  const pairs = ended.flatMap((one, index) =>
    ended
      .slice(index + 1)
      .filter(({ cause }) => !cause || cause.signalId !== one.cause?.signalId)
      .map((other) => [one, other]),
  );
  const fills =
    [...ended.map((one) => [one]), ...pairs].find((set) => sumFills(set) === missing) ?? [];
  let left = missing - sumFills(fills);
  for (const order of ended) {
    const direction = Math.sign(left);
    const shares = direction * Math.min(toWholeShares(Math.abs(left)), direction * order.shares);
    if (shares * direction <= 0) continue;
    fills.push({ ...order, shares });
    left -= shares;
  }
  const byHand = { orderId: `unknown ${time}`, price: null, reason: 'broker_exit' };
  // What has come may have been there before what was sold since the account last agreed. If nothing is left,
  // only what it held then tells that from a covered short position.
  const agreedAt = new Date(Date.parse(ledger.agreedAt ?? midnight) + 1).toISOString();
  const cameAt = agreedAt > midnight ? agreedAt : midnight;
  const agreedFills = ledger.fills.filter((fill) => Date.parse(fill.time) < Date.parse(cameAt));
  const held = now.shares || countAll(ledger.opening) + sumFills(agreedFills);
  const byHandAt = left * held > 0 ? cameAt : time;
  return left === 0 ? fills : [...fills, { ...byHand, shares: left, time: byHandAt }];
}
