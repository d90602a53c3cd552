import { TICK_MS } from '../market/market';
import type { Check, Evidence } from '.';
import type { PriceAlert } from '../people/person';

/** Alerts look each minute, and first need prices. */
const HOLD_MS = 180_000;

/** Returns until when an alert surely had to fire: its price was there all the time, for all to see. */
function findLatest(
  { computer, market, clock }: Evidence,
  { at, symbol, level, side }: PriceAlert,
) {
  let since = at;
  for (let time = at; time <= clock.now; time += TICK_MS) {
    const price = market.latestPrice(symbol, time);
    const isSeen =
      (side === 'above' ? price > level : price < level) &&
      market.isTrading(symbol, time) &&
      !market.findFeedFault(time) &&
      clock.countAwakeMs(time - TICK_MS, time) === TICK_MS &&
      computer.wasOpen(time - TICK_MS, time);
    if (!isSeen) since = time;
    else if (time - since > HOLD_MS) return time;
  }
  return Infinity;
}

/** An alert fires as soon as its price is there, whatever screen is open. */
export const checkAlerts: Check = (evidence) => {
  const window = evidence.computer.windows.find(({ isOwn }) => isOwn)!;
  return evidence.computer.person.alerts.flatMap((alert) => {
    const latest = findLatest(evidence, alert);
    const firedAt = window.findFiring(alert.id) ?? evidence.clock.now;
    const { symbol, side, level } = alert;
    return firedAt > latest ? [`Nobody was told in time that ${symbol} is ${side} ${level}.`] : [];
  });
};
