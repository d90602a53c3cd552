import { isRegularSession } from '../../../app/shared/trading-calendar';
import { TICK_MS } from '../market/market';
import type { Check, Evidence } from '.';
import { findHolding } from './ledger';
import { isExitHandled } from './references';

/** At the day's end, windows have been open for longer, and strategies have run several times. */
const PERIOD_MS = 3 * 60_000;

/** A strategy that is to close a position at a gain does so, or somebody is told. */
export const checkGains: Check = (evidence) =>
  evidence.plan.strategies.flatMap((strategy, index) => {
    if (strategy.kind !== 'entry' || strategy.gainPercent === null) return [];
    const { symbol, gainPercent } = strategy;
    const id = `s${index + 1}`;
    const since = evidence.clock.now - PERIOD_MS;
    return hasGain(evidence, since, { symbol, gainPercent }) &&
      !isExitHandled(evidence, { id, symbol }, since)
      ? [
          `${id} was to close ${symbol} at a gain of ${gainPercent} %. It didn't, and nobody is told.`,
        ]
      : [];
  });

/** Whether the position had the gain all the time. */
function hasGain(
  evidence: Evidence,
  since: number,
  { symbol, gainPercent }: { symbol: string; gainPercent: number },
): boolean {
  for (let time = since; time <= evidence.clock.now; time += TICK_MS) {
    const holding = findHolding(symbol, time, evidence);
    if (!holding || holding.quantity < 0 || !isRegularSession(time)) return false;
    const gain = (evidence.market.latestPrice(symbol, time) / holding.averagePrice - 1) * 100;
    if (gain < gainPercent) return false;
  }
  return true;
}
