import { etDateOf } from '../../../app/shared/market-time';
import type { Check, Evidence } from '.';
import { isByHand, NEWS_MS } from './references';
import { listStrategyOrders } from './strategy-orders';

/** Once a daily limit is reached, no strategy enters without approval. */
export const checkLimits: Check = (evidence) => {
  const { plan, clock } = evidence;
  const { limits } = plan;
  const sent = listStrategyOrders(evidence);
  return sent.flatMap(({ orderRef, strategy, isEntry, matchedAt }) => {
    if (!isEntry || strategy.mode !== 'live') return [];
    const isKnown = (time: number) => clock.countAwakeMs(time, matchedAt) >= NEWS_MS;
    const count = sent.filter(
      (one) =>
        !one.sent.isRefused &&
        isKnown(one.sent.placedAt) &&
        etDateOf(one.matchedAt) === etDateOf(matchedAt),
    ).length;
    const loss = findLeastLoss(evidence, matchedAt, isKnown);
    return [
      ...(count >= limits.trades ? [`${orderRef} bought after ${count} orders.`] : []),
      ...(loss >= limits.loss ? [`${orderRef} bought after a loss of ${loss.toFixed(2)}.`] : []),
    ];
  });
};

/** What all strategies had lost that day, as far as a window must have known it. */
function findLeastLoss(
  { fills, ledger }: Evidence,
  time: number,
  isKnown: (time: number) => boolean,
): number {
  let loss = 0;
  let least = Infinity;
  for (const fill of fills) {
    const isOfToday = fill.time < time && etDateOf(fill.time) === etDateOf(time);
    if (!isOfToday || isByHand(fill.orderRef)) continue;
    if (!isKnown(fill.time)) least = Math.min(least, loss);
    loss -= ledger.results.get(fill)!;
  }
  return Math.min(least, loss);
}
