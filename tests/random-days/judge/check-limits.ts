import { etDateOf } from '../../../app/shared/market-time';
import type { Check } from '.';
import { keepLedger } from './ledger';
import {
  findMatchTime,
  findStrategy,
  groupOrders,
  isByHand,
  mayCloseShort,
  NEWS_MS,
} from './references';

/** Once a daily limit is reached, no strategy enters without approval. */
export const checkLimits: Check = (evidence) => {
  const { plan, orders, fills, entered } = evidence;
  const { limits, strategies } = plan;
  const sent = [...groupOrders(orders)].flatMap(([orderRef, [first]]) => {
    const strategy = findStrategy(strategies, orderRef);
    return strategy && first ? [{ ...first, orderRef, strategy }] : [];
  });
  // What a person trades or enters in the same symbol changes the cost of the shares.
  const isLossClear = entered.length === 0 && !fills.some(({ orderRef }) => isByHand(orderRef));
  return sent.flatMap(({ orderRef, side, strategy }) => {
    if (side !== 'buy' || strategy.mode !== 'live') return [];
    if (mayCloseShort(evidence, strategy, orderRef)) return [];
    const matchedAt = findMatchTime(orderRef);
    const isOfToday = (time: number) => etDateOf(time) === etDateOf(matchedAt);
    const isKnown = (time: number) => time < matchedAt - NEWS_MS;
    const count = sent.filter(
      (one) => isKnown(one.placedAt) && isOfToday(findMatchTime(one.orderRef)),
    ).length;
    const ofStrategies = fills.filter((fill) => fill.time < matchedAt && !isByHand(fill.orderRef));
    const sumResults = (isCounted: (time: number) => boolean) =>
      keepLedger(
        0,
        ofStrategies.filter(({ time }) => isCounted(time)),
      ).realized;
    // A window may know of the latest gain, or not yet.
    const latest = Math.max(
      sumResults(isKnown),
      sumResults(() => true),
    );
    const loss = sumResults((time) => !isOfToday(time)) - latest;
    return [
      ...(count >= limits.trades ? [`${orderRef} bought after ${count} orders.`] : []),
      ...(isLossClear && loss > limits.loss
        ? [`${orderRef} bought after a loss of ${loss.toFixed(2)}.`]
        : []),
    ];
  });
};
