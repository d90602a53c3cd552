import { etDateOf } from '../../../app/shared/market-time';
import type { Check } from '.';
import { keepLedger } from './ledger';
import { findMatchTime, findStrategy, isByHand, rootOf } from './references';

/** As long as windows may need to learn of an order. */
const NEWS_MS = 15_000;

/** Once a daily limit is reached, no strategy enters without approval. */
export const checkLimits: Check = ({ plan: { limits, strategies }, fills }) => {
  const ofStrategies = fills.filter(({ orderRef }) => findStrategy(strategies, orderRef));
  const entries = ofStrategies
    .filter(
      ({ orderRef, side }) => side === 'buy' && findStrategy(strategies, orderRef)?.mode === 'live',
    )
    .map(({ orderRef }) => rootOf(orderRef));
  // What a person trades in the same symbol changes the cost of the shares.
  const isLossClear = !fills.some(({ orderRef }) => isByHand(orderRef));
  return [...new Set(entries)].flatMap((orderRef) => {
    const matchedAt = findMatchTime(orderRef);
    const isOfToday = (time: number) => etDateOf(time) === etDateOf(matchedAt);
    const known = ofStrategies.filter(({ time }) => time < matchedAt - NEWS_MS);
    const sent = new Set(known.map((fill) => rootOf(fill.orderRef)));
    const count = [...sent].filter((one) => isOfToday(findMatchTime(one))).length;
    const earlier = known.filter(({ time }) => !isOfToday(time));
    const loss = keepLedger(0, earlier).realized - keepLedger(0, known).realized;
    return [
      ...(count >= limits.trades ? [`${orderRef} bought after ${count} trades.`] : []),
      ...(isLossClear && loss > limits.loss
        ? [`${orderRef} bought after a loss of ${loss.toFixed(2)}.`]
        : []),
    ];
  });
};
