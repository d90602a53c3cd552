/** What strategies may have seen, and what they have surely seen. */
import { isRegularSession } from '../../../app/shared/trading-calendar';
import { TICK_MS } from '../market/market';
import type { Moment } from '../strategies/conditions';
import type { Evidence } from '.';
import { findHolding } from './ledger';

/**
 * How old the price and the position may be on which a strategy acts, and how old after a sleep:
 * three minutes, and the time of a bar's last price is known only to the minute.
 */
const MAX_AWAKE_AGE_MS = 60_000;
export const MAX_AGE_MS = 240_000;

/**
 * Returns the prices since a time that a window may have had, latest first: while it slept, its feed
 * was down or nobody traded, it kept older ones.
 */
export function listPrices(
  { clock, market }: Evidence,
  symbol: string,
  time: number,
  since = time - MAX_AGE_MS,
): number[] {
  const prices: number[] = [];
  let heardMs = 0;
  const latest = Math.floor(time / TICK_MS) * TICK_MS;
  for (let at = latest; at >= since && heardMs < MAX_AWAKE_AGE_MS; at -= TICK_MS) {
    prices.push(market.latestPrice(symbol, at));
    const hasNews = market.isTrading(symbol, at) && !market.findFeedFault(at);
    if (hasNews) heardMs += clock.countAwakeMs(at, Math.min(at + TICK_MS, time));
  }
  return prices;
}

function listAveragePrices(evidence: Evidence, symbol: string, time: number): number[] {
  const changes = [...evidence.fills, ...evidence.entered]
    .filter((one) => one.symbol === symbol && one.time < time && one.time > time - MAX_AGE_MS)
    .map((one) => one.time);
  // IB adds its fee to the average price some time after the fill.
  const fills = evidence.fills.map((fill) => ({ ...fill, fee: 0 }));
  return [time - MAX_AGE_MS, ...changes].flatMap((at) =>
    [evidence, { ...evidence, fills }].flatMap(
      (events) => findHolding(symbol, at, events)?.averagePrice ?? [],
    ),
  );
}

/** What stays the same about a symbol, with the highest price of a period. */
function describeSymbol(evidence: Evidence, symbol: string, from: number, to: number) {
  const { market, startTime, computer } = evidence;
  // A strategy's state is told of a split by the position, which the simulation leaves as it is.
  const isSimulation = computer.broker.environment['BROKER_PROFILE'] === 'simulation';
  const splits = market.splits.filter(
    ({ at }) => at <= to && (isSimulation || !findHolding(symbol, at - 1, evidence)),
  );
  const times = [...splits.map(({ at }) => at - 1), to];
  return {
    startPrice: market.priceAt(symbol, startTime),
    previousClose: market.previousClose(symbol, to),
    findHighest: () =>
      Math.max(
        ...times.flatMap((time) =>
          market.barsOf(symbol, 60, { from, to: time }, time).map(({ high }) => high),
        ),
      ),
  };
}

type Holds = (moment: Moment) => boolean;

/** Whether a condition may have held for a strategy that acted at that time. */
export function mayHaveHeld(evidence: Evidence, symbol: string, time: number, holds: Holds) {
  const common = describeSymbol(evidence, symbol, evidence.startTime - MAX_AGE_MS, time);
  const averagePrices = [null, ...listAveragePrices(evidence, symbol, time)];
  return listPrices(evidence, symbol, time).some((price) =>
    averagePrices.some((averagePrice) => holds({ ...common, price, averagePrice })),
  );
}

/** Whether a condition has held all the time until now, in regular hours, for any strategy. */
export function hasHeldSince(evidence: Evidence, symbol: string, since: number, holds: Holds) {
  const { clock, market } = evidence;
  const common = describeSymbol(evidence, symbol, since, clock.now);
  for (let time = since; time <= clock.now; time += TICK_MS) {
    if (!isRegularSession(time)) return false;
    const averagePrice = findHolding(symbol, time, evidence)?.averagePrice ?? null;
    if (!holds({ ...common, price: market.latestPrice(symbol, time), averagePrice })) return false;
  }
  return true;
}
