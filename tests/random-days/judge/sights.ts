/** Whether what a strategy has seen was true. */
import { otherThan } from '../day/symbols';
import type { StrategyRun } from '../strategies/runs';
import type { Evidence } from '.';
import { listHeld, listPrices } from './moments';

/** Parts of shares add up to a rounding error. */
const TRACE = 1e-6;

/** No price changes more within a few days, except by a split. */
const MAX_CHANGE = 1.5;

export function findFalseSights(evidence: Evidence, run: StrategyRun): string[] {
  const { symbol, at, price, otherPrice, held, closes } = run;
  const other = otherThan(symbol);
  const complaints = {
    [`saw ${symbol} at ${price}`]: !listPrices(evidence, symbol, at).includes(price),
    // A price that is only read may be as old as its last trade.
    [`saw ${other} at ${otherPrice}`]:
      otherPrice !== null &&
      !listPrices(evidence, other, at, evidence.startTime).includes(otherPrice),
    [`saw the last closes at ${closes.join()}`]: closes.some((close) => {
      const factor = close / evidence.market.previousClose(symbol, at);
      return factor < 1 / MAX_CHANGE || factor > MAX_CHANGE;
    }),
    [`saw ${held} ${symbol}`]: !listHeld(evidence, symbol, at).some(
      (quantity) => Math.abs(quantity - held) < TRACE,
    ),
  };
  return Object.entries(complaints).flatMap(([complaint, isTrue]) => (isTrue ? [complaint] : []));
}
