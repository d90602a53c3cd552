/** What strategies may have seen, and what they have surely seen. */
import { etDateOf } from '../../../app/shared/market-time';
import { divideShares } from './divide-shares';
import { TICK_MS } from '../market/market';
import type { StrategyRun } from '../strategies/runs';
import type { Evidence } from '.';
import { findHolding, type Fill } from './ledger';
import { NEWS_MS } from './references';

/**
 * How old the price and the position may be on which a strategy acts, and how old after a sleep:
 * three minutes, and the time of a bar's last price is known only to the minute.
 */
const MAX_AWAKE_AGE_MS = 60_000;
const MAX_AGE_MS = 240_000;

/** What happens so soon after a window was there isn't missed. */
const SIGHT_MS = 10_000;

/** Whether an open window heard of each trade of the symbol, and there were some. */
export const hasNews = ({ market, computer }: Evidence, symbol: string, at: number): boolean =>
  computer.wasOpen(at, at) &&
  computer.offline.every(({ from, to }) => at < from || at > to) &&
  market.isTrading(symbol, at) &&
  !market.findFeedFault(at);

/**
 * Returns the prices since a time that a window may have had, latest first: while it slept or was offline, its
 * feed was down or nobody traded, it kept older ones.
 */
export function listPrices(
  evidence: Evidence,
  symbol: string,
  time: number,
  since = time - MAX_AGE_MS,
): number[] {
  const { clock, market } = evidence;
  const prices = new Set<number>();
  let heardMs = 0;
  const latest = Math.floor(time / TICK_MS) * TICK_MS;
  for (let at = latest; at >= since && heardMs < MAX_AWAKE_AGE_MS; at -= TICK_MS) {
    prices.add(market.rescale(symbol, market.latestPrice(symbol, at), at, time));
    if (hasNews(evidence, symbol, at))
      heardMs += clock.countAwakeMs(at, Math.min(at + TICK_MS, time));
  }
  return [...prices];
}

/** Strategies look after what they enter: less than 0 is the opposite of that. */
const inDirection = ({ plan }: Evidence, quantity: number) =>
  plan.direction === 'long' ? quantity : -quantity;

/** How many shares strategies may see as theirs: less than 0 if the account holds the opposite. */
export const countHeld = (evidence: Evidence, symbol: string, time: number): number =>
  inDirection(evidence, findHolding(symbol, time, evidence)?.quantity ?? 0);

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

type Place = Pick<StrategyRun, 'strategyId' | 'symbol' | 'at'>;

/** How many shares were a strategy's own at that time: less than 0 if its exits have sold more than it had. */
export const countOwn = (evidence: Evidence, { strategyId, symbol, at }: Place): number =>
  inDirection(evidence, divideShares(symbol, { ...evidence, until: at }).sharesOf(strategyId));

/** How many shares of the account a strategy may have seen. */
export function listHeld(evidence: Evidence, symbol: string, time: number): number[] {
  // What follows prices goes on with the position that it knows from before an absence.
  const isRead = (at: number) => at < time && couldRead(evidence, at - MAX_AWAKE_AGE_MS, at);
  const read = evidence.computer.looks.findLast(({ at }) => isRead(at))?.at ?? evidence.startTime;
  const since = Math.min(goBack(evidence, time, MAX_AGE_MS), read);
  const changes = [...evidence.fills, ...evidence.entered]
    .filter((one) => one.symbol === symbol && one.time < time && one.time > since)
    .map((one) => one.time);
  return [since, ...changes].map((at) => findHolding(symbol, at, evidence)?.quantity ?? 0);
}

/** Whether the broker answered all the time. */
export const couldReach = ({ computer: { broker } }: Evidence, from: number, to: number) =>
  (broker.outages ?? []).every((outage) => outage.to <= from || outage.from >= to);

/** Whether the app ran all the time, and could read the account. */
export function couldRead(evidence: Evidence, from: number, to: number): boolean {
  const { computer, clock, plan } = evidence;
  return (
    computer.wasOpen(from, to) &&
    clock.countAwakeMs(from, to) === to - from &&
    computer.activeAccounts.list(from, to).every((account) => account === plan.account) &&
    couldReach(evidence, from, to)
  );
}

/** Whether the broker told of the fill at that time. Interactive Brokers lists none of earlier days. */
export const isListed = ({ account }: Evidence, { time }: Fill, at: number): boolean =>
  account.broker !== 'ib' || etDateOf(time) === etDateOf(at);

/** Whether only the position tells of the fill: nobody could read it when it came, and now it isn't listed any more. */
export const isUntraced = (evidence: Evidence, fill: Fill, at: number): boolean =>
  !isListed(evidence, fill, at) && !couldRead(evidence, fill.time, fill.time + NEWS_MS);

/** Whether a window, perhaps in another browser, showed the account right before. */
export const wasSeen = (evidence: Evidence, time: number) =>
  evidence.computer.wasShown(time - SIGHT_MS, time) &&
  evidence.computer.activeAccounts.list(time - SIGHT_MS, time).includes(evidence.plan.account) &&
  evidence.clock.countAwakeMs(time - SIGHT_MS, time) > 0 &&
  couldReach(evidence, time, time + 1);

/** Whether strategies and the simulation had all that they need. Other brokers may hold them up. */
export const couldWork = (evidence: Evidence, from: number, to: number): boolean =>
  evidence.plan.account === 'simulation' &&
  couldRead(evidence, from, to) &&
  evidence.market.feedFaults.every((fault) => fault.to <= from || fault.from >= to);
