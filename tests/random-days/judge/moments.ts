/** What strategies may have seen, and what they have surely seen. */
import { isRegularSession } from '../../../app/shared/trading-calendar';
import { otherThan } from '../day/symbols';
import { TICK_MS } from '../market/market';
import { sidesOf } from '../strategies';
import type { Moment } from '../strategies/conditions';
import type { Evidence } from '.';
import { findHolding, mergeByTime, type Fill, type Holding } from './ledger';
import { clientStrategyOf, NEWS_MS } from './references';
import type { StrategyOrder } from './strategy-orders';

/**
 * How old the price and the position may be on which a strategy acts, and how old after a sleep:
 * three minutes, and the time of a bar's last price is known only to the minute.
 */
const MAX_AWAKE_AGE_MS = 60_000;
export const MAX_AGE_MS = 240_000;
/** From a computer's start or waking until its windows have new quotes. */
const MAX_QUOTE_MS = 15_000;

/**
 * Returns the prices since a time that a window may have had, latest first: while it slept or was offline, its
 * feed was down or nobody traded, it kept older ones.
 */
export function listPrices(
  { clock, market, computer }: Evidence,
  symbol: string,
  time: number,
  since = time - MAX_AGE_MS,
): number[] {
  const prices = new Set<number>();
  let heardMs = 0;
  const latest = Math.floor(time / TICK_MS) * TICK_MS;
  for (let at = latest; at >= since && heardMs < MAX_AWAKE_AGE_MS; at -= TICK_MS) {
    prices.add(market.latestPrice(symbol, at));
    const isOffline = computer.offline.some(({ from, to }) => from <= at && at <= to);
    const hasNews = !isOffline && market.isTrading(symbol, at) && !market.findFeedFault(at);
    if (hasNews) heardMs += clock.countAwakeMs(at, Math.min(at + TICK_MS, time));
  }
  return [...prices];
}

/** How many shares strategies may see as theirs: less than 0 if the account holds the opposite. */
export function countHeld(evidence: Evidence, symbol: string, time: number): number {
  const { quantity } = findHolding(symbol, time, evidence) ?? { quantity: 0 };
  return evidence.plan.direction === 'long' ? quantity : -quantity;
}

/** Returns the time so long before, not counting while the broker couldn't be reached. */
export const goBack = ({ computer }: Evidence, time: number, ageMs: number): number =>
  (computer.broker.outages ?? [])
    .filter(({ from }) => from < time)
    .reduceRight(
      (since, { from, to }) => (to > since ? since - (Math.min(to, time) - from) : since),
      time - ageMs,
    );

/** Whether a position has changed so shortly before that a window may not know it yet. */
export function hasJustChanged(evidence: Evidence, symbol: string, time: number): boolean {
  const { fills, entered, clock } = evidence;
  const since = goBack(evidence, time, NEWS_MS);
  return [...fills, ...entered].some(
    (one) =>
      one.symbol === symbol &&
      one.time <= time &&
      (one.time > since || clock.countAwakeMs(one.time, time) < NEWS_MS),
  );
}

/**
 * When the position of that time began. What follows the last one within seconds is still the old one to a
 * strategy, and so is what begins while its code doesn't run.
 */
export const findOpening = (
  evidence: Evidence,
  symbol: string,
  time: number,
  hasRun: (at: number) => boolean = () => true,
) =>
  mergeByTime(evidence.fills, evidence.entered).findLast(
    (one) =>
      one.symbol === symbol &&
      one.time <= time &&
      hasRun(one.time) &&
      [1, NEWS_MS].every((age) => !findHolding(symbol, one.time - age, evidence)),
  )?.time ?? evidence.startTime;

/** How many such shares fills have closed in a period. */
export const countClosed = (
  { fills, plan }: Evidence,
  symbol: string,
  { from, to = Infinity }: { from: number; to?: number },
  isCounted: (fill: Fill) => boolean = () => true,
) =>
  fills
    .filter(({ time }) => time > from && time <= to)
    .filter((fill) => fill.symbol === symbol && fill.side === sidesOf[plan.direction][1])
    .filter(isCounted)
    .reduce((sum, { quantity }) => sum + quantity, 0);

/** How many such shares have left the account in a period without a trade: by the user's hand, or by a split. */
export const countRemoved = (
  evidence: Evidence,
  symbol: string,
  { from, to }: { from: number; to: number },
) =>
  evidence.entered
    .filter((one) => one.symbol === symbol && one.time > from && one.time <= to)
    .map(({ time }) => countHeld(evidence, symbol, time - 1) - countHeld(evidence, symbol, time))
    .reduce((sum, removed) => sum + Math.max(0, removed), 0);

/** Null without a position, or if nobody knows its cost. In percent. */
const findGain = (price: number, held?: Holding) =>
  held?.averagePrice ? (price / held.averagePrice - 1) * Math.sign(held.quantity) * 100 : null;

/** When a client strategy looked at a symbol. */
type Sight = Pick<StrategyOrder, 'strategyId' | 'symbol' | 'matchedAt'>;

/** Returns what a strategy has traded of its own shares. An exit may also close those of others. */
export function listOwn(
  { fills, plan }: Evidence,
  { strategyId, symbol }: Omit<Sight, 'matchedAt'>,
): Fill[] {
  let held = 0;
  return fills
    .filter((fill) => fill.symbol === symbol && clientStrategyOf(fill.orderRef) === strategyId)
    .map((fill) => {
      const isEntry = fill.side === sidesOf[plan.direction][0];
      const quantity = isEntry ? fill.quantity : Math.min(fill.quantity, held);
      held += isEntry ? quantity : -quantity;
      return { ...fill, quantity };
    });
}

/** The positions that a strategy may have seen: the account's, or its own shares that others hide. */
export function listHoldings(evidence: Evidence, sight: Sight): Holding[] {
  const { symbol, matchedAt: time } = sight;
  const since = goBack(evidence, time, MAX_AGE_MS);
  const changes = [...evidence.fills, ...evidence.entered]
    .filter((one) => one.symbol === symbol && one.time < time && one.time > since)
    .map((one) => one.time);
  // IB adds its fee to the average price some time after the fill.
  const fills = evidence.fills.map((fill) => ({ ...fill, fee: 0 }));
  const own = listOwn({ ...evidence, fills }, sight);
  return [since, ...changes].flatMap((at) =>
    [evidence, { ...evidence, fills }, { fills: own, entered: [] }].flatMap(
      (events) => findHolding(symbol, at, events) ?? [],
    ),
  );
}

/** What stays the same about a symbol, with the highest price of a period. */
function describeSymbol(evidence: Evidence, symbol: string, from: number, to: number) {
  const { market, startTime, computer } = evidence;
  // A strategy's state is told of a split by the position, which the simulation leaves as it is, and of
  // which it sees whole shares.
  const isSimulation = computer.broker.environment['BROKER_PROFILE'] === 'simulation';
  const splits = market.splits.filter(
    ({ at }) => at <= to && (isSimulation || Math.abs(countHeld(evidence, symbol, at - 1)) < 1),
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

/** The prices of the share that strategies read beside the symbol. */
const describeOther = ({ market, startTime }: Evidence, symbol: string, price: number) => ({
  price,
  startPrice: market.priceAt(otherThan(symbol), startTime),
});

type Holds = (moment: Moment) => boolean;

/** Whether a condition may have held for a strategy that acted at that time. */
export function mayHaveHeld(evidence: Evidence, sight: Sight, holds: Holds) {
  const { symbol, matchedAt: time } = sight;
  const common = describeSymbol(evidence, symbol, evidence.startTime - MAX_AGE_MS, time);
  const holdings = [undefined, ...listHoldings(evidence, sight)];
  // A price that is only read may be as old as its last trade, but not from before a split.
  const splits = evidence.market.splits.filter(
    ({ symbol: other, at }) =>
      other === otherThan(symbol) && evidence.clock.countAwakeMs(at, time) > MAX_QUOTE_MS,
  );
  const since = Math.max(evidence.startTime, ...splits.map(({ at }) => at));
  const others = listPrices(evidence, otherThan(symbol), time, since).map((price) =>
    describeOther(evidence, symbol, price),
  );
  return listPrices(evidence, symbol, time).some((price) =>
    holdings.some((holding) => {
      const gain = findGain(price, holding);
      return others.some((other) => holds({ ...common, price, gain, other }));
    }),
  );
}

/** Whether a condition has held all the time, in regular hours, for any strategy. */
export function hasHeldSince(
  evidence: Evidence,
  symbol: string,
  { since, until }: { since: number; until: number },
  holds: Holds,
) {
  const { market } = evidence;
  const common = describeSymbol(evidence, symbol, since, until);
  for (let time = since; time <= until; time += TICK_MS) {
    if (!isRegularSession(time) || !market.isTrading(symbol, time)) return false;
    const price = market.latestPrice(symbol, time);
    const gain = findGain(price, findHolding(symbol, time, evidence));
    const otherPrice = market.latestPrice(otherThan(symbol), time);
    const other = describeOther(evidence, symbol, otherPrice);
    if (!holds({ ...common, price, gain, other })) return false;
  }
  return true;
}
