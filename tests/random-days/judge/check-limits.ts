import { etDateOf } from '../../../app/shared/market-time';
import type { Check, Evidence } from '.';
import { keepLedger } from './ledger';
import { findMatchTime, isByHand, NEWS_MS } from './references';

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

/**
 * What all strategies had lost that day: with and without the fills that a window may not have known,
 * and by the costs that it knew when it sent the order, if shares have come since from another broker.
 */
export function listLosses({ fills, entered, ledger, clock }: Evidence, time: number): number[] {
  const losses: number[] = [];
  let loss = 0;
  let knownLoss = 0;
  for (const fill of fills) {
    const isOfToday = fill.time < time && etDateOf(fill.time) === etDateOf(time);
    if (!isOfToday || isByHand(fill.orderRef)) continue;
    if (clock.countAwakeMs(fill.time, time) < NEWS_MS) losses.push(loss, knownLoss);
    const matchedAt = findMatchTime(fill.orderRef!);
    const known = entered.filter(
      (one) => !one.isAdded || clock.countAwakeMs(one.time, matchedAt) >= NEWS_MS,
    );
    loss -= ledger.results.get(fill)!;
    knownLoss -= keepLedger(0, fills, known).results.get(fill)!;
  }
  return [...losses, loss, knownLoss];
}
