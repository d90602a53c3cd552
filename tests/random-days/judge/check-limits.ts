import { etDateOf } from '../../../app/shared/market-time';
import type { Check, Evidence } from '.';
import { divideShares } from './divide-shares';
import type { Fill } from './ledger';
import { clientStrategyOf, NEWS_MS } from './references';

/** Once a daily limit is reached, no strategy enters without approval. */
export const checkLimits: Check = (evidence) => {
  const { plan, clock, sent } = evidence;
  const { limits } = plan;
  return sent.flatMap(({ orderRef, strategy, isEntry, matchedAt }) => {
    if (!isEntry || strategy.mode !== 'live') return [];
    const isKnown = (time: number) => clock.countAwakeMs(time, matchedAt) >= NEWS_MS;
    const count = sent.filter(
      (one) =>
        !one.isRefused &&
        !one.isStopLoss &&
        isKnown(one.sent.placedAt) &&
        etDateOf(one.matchedAt) === etDateOf(matchedAt),
    ).length;
    const loss = Math.min(...listLosses(evidence, matchedAt));
    return [
      ...(count >= limits.trades ? [`${orderRef} bought after ${count} orders.`] : []),
      ...(loss >= limits.loss ? [`${orderRef} bought after a loss of ${loss.toFixed(2)}.`] : []),
    ];
  });
};

/** The daily loss counts what the server says that each fill has earned for strategies. */
export const checkEarnings: Check = (evidence) => {
  const { plan, trades, fills, clock, entered } = evidence;
  const today = etDateOf(clock.now);
  // Whatever the user enters by hand in the simulation replaces a position.
  if (entered.some(({ isAdded }) => !isAdded)) return [];
  // IB lists no fills of earlier days. What has filled while the app was closed counts at its order's price.
  if (plan.account === 'ib' && fills.some(({ time }) => etDateOf(time) !== today)) return [];
  // It tells the second only: nobody knows whether a strategy has sold before it has bought again.
  const secondOf = ({ time }: Fill) => Math.floor(time / 1000);
  const isUnclear = (fill: Fill) =>
    fills.some(
      (one) =>
        one.symbol === fill.symbol && one.side !== fill.side && secondOf(one) === secondOf(fill),
    );
  if (plan.account === 'ib' && fills.some(isUnclear)) return [];
  const earned = trades.executions
    .filter(({ execTime }) => etDateOf(execTime) === today)
    .reduce((sum, { strategyPnL = 0 }) => sum + (strategyPnL ?? NaN), 0);
  const loss = listLosses(evidence, clock.now).at(-1)!;
  // What an order closes for several counts at its average price for each of them.
  const hasAverage = fills.some(({ orderId, price }) =>
    fills.some((one) => one.orderId === orderId && one.price !== price),
  );
  const isSame = Math.abs(earned + loss) < (hasAverage ? 0.5 : 0.05);
  return isSame ? [] : [`Strategies have earned ${-loss}, and ${earned} for the daily limit.`];
};

/**
 * What client strategies had lost that day with their own shares: with and without the fills that a window may
 * not have known.
 */
export function listLosses(evidence: Evidence, time: number): number[] {
  const { fills, clock } = evidence;
  const symbols = new Set(fills.map(({ symbol }) => symbol));
  const trades = [...symbols]
    .flatMap((symbol) => divideShares(symbol, evidence).trades)
    .filter(({ owner }) => clientStrategyOf(`strategy:${owner}:`) !== undefined);
  const orders = fills.filter(({ orderRef }) => clientStrategyOf(orderRef) !== undefined);
  const costs = [
    ...trades.map(({ closedAt: at, pnl }) => ({ at, cost: -pnl })),
    ...orders.map(({ time: at, fee: cost = 0 }) => ({ at, cost })),
  ].filter(({ at }) => at < time && etDateOf(at) === etDateOf(time));
  const losses: number[] = [];
  let loss = 0;
  for (const { at, cost } of costs.toSorted((one, next) => one.at - next.at)) {
    if (clock.countAwakeMs(at, time) < NEWS_MS) losses.push(loss);
    loss += cost;
  }
  return [...losses, loss];
}
