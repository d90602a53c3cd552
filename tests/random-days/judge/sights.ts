/** Whether what a strategy has seen was true. */
import { otherThan } from '../day/symbols';
import type { StrategyRun } from '../strategies/runs';
import type { Evidence } from '.';
import { listHeld, listPrices } from './moments';

/** After a split, parts of cents and of shares are left. */
const TOLERANCE = 0.006;

/** No price changes more within a few days, except by a split. */
const MAX_CHANGE = 1.5;

const isAmong = (figures: readonly number[], seen: number) =>
  figures.some((figure) => Math.abs(figure - seen) < TOLERANCE);

export function findFalseSights(evidence: Evidence, run: StrategyRun): string[] {
  const { symbol, at, price, otherPrice, held, closes } = run;
  const other = otherThan(symbol);
  const complaints = {
    [`saw ${symbol} at ${price}`]: !isAmong(listPrices(evidence, symbol, at), price),
    // A price that is only read may be as old as its last trade.
    [`saw ${other} at ${otherPrice}`]:
      otherPrice !== null &&
      !isAmong(listPrices(evidence, other, at, evidence.startTime), otherPrice),
    [`saw the last closes at ${closes.join()}`]: closes.some((close) => {
      const factor = close / evidence.market.previousClose(symbol, at);
      return factor < 1 / MAX_CHANGE || factor > MAX_CHANGE;
    }),
    [`saw ${held} ${symbol}`]: !isAmong(listHeld(evidence, symbol, at), held),
  };
  return Object.entries(complaints).flatMap(([complaint, isTrue]) => (isTrue ? [complaint] : []));
}
