import { isRegularSession } from '../../../app/shared/trading-calendar';
import { TICK_MS } from '../market/market';
import type { Check, Evidence } from '.';
import { isClosing } from './references';

/** At the day's end, windows have been open for longer, and strategies have run several times. */
const PERIOD_MS = 3 * 60_000;

/** A strategy that is to close a position at a gain does so, or somebody is told. */
export const checkGains: Check = (evidence) =>
  evidence.plan.strategies.flatMap((strategy, index) => {
    if (strategy.kind !== 'entry' || strategy.gainPercent === null) return [];
    const { symbol, gainPercent } = strategy;
    const id = `s${index + 1}`;
    return wasReached(evidence, symbol, gainPercent) && !isHandled(evidence, id, symbol)
      ? [
          `${id} was to close ${symbol} at a gain of ${gainPercent} %. It didn't, and nobody is told.`,
        ]
      : [];
  });

/** Whether the position had the gain all the time, and nothing traded. */
function wasReached(
  { ledger, fills, market, clock }: Evidence,
  symbol: string,
  gainPercent: number,
): boolean {
  const holding = ledger.holdings.get(symbol);
  const start = clock.now - PERIOD_MS;
  if (
    !holding ||
    holding.quantity < 0 ||
    fills.some((fill) => fill.symbol === symbol && fill.time > start)
  )
    return false;
  for (let time = start; time <= clock.now; time += TICK_MS) {
    const gain = (market.latestPrice(symbol, time) / holding.averagePrice - 1) * 100;
    if (!isRegularSession(time) || gain < gainPercent) return false;
  }
  return true;
}

const isHandled = (evidence: Evidence, id: string, symbol: string) =>
  isClosing(evidence, symbol) ||
  evidence.computer.windows.some((window) =>
    [...window.listRecords(), ...window.listFailures()].some(
      ({ strategyId, payload }) => strategyId === id && payload.intent === 'exit',
    ),
  );
