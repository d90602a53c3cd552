import type { PlacedOrder } from '../brokers/broker';
import { timeOf } from '../day/times';
import { levelOf, type ClientStrategyPlan, type EntryPlan } from '../people/client-strategies';
import type { Check, Evidence } from '.';
import { findHolding } from './ledger';
import {
  ACCOUNT_CHANGE_MS,
  findMatchTime,
  findStrategy,
  groupOrders,
  isByHand,
  isChange,
  mayCloseShort,
} from './references';

/**
 * How old the price and the position may be on which a strategy acts, and how old after a sleep:
 * three minutes, and the time of a bar's last price is known only to the minute.
 */
const MAX_AWAKE_AGE_MS = 60_000;
const MAX_AGE_MS = 240_000;
const SAMPLE_MS = 10_000;
const ROUNDING = 0.02;

/** Every order of a strategy has a reason in its plan, and exists once. */
export const checkOrders: Check = (evidence) => {
  const { plan, orders, computer } = evidence;
  const ofStrategies = orders.filter(({ orderRef }) => !isByHand(orderRef));
  return [...groupOrders(ofStrategies)].flatMap(([orderRef, group]) => {
    const { symbol } = group[0]!;
    const strategy = findStrategy(plan.strategies, orderRef);
    if (strategy?.symbol !== symbol)
      return [`Nobody asked for the order ${orderRef} in ${symbol}.`];
    const faults: string[] = [];
    const matchedAt = findMatchTime(orderRef);
    if (!computer.wasActive(plan.account, matchedAt - ACCOUNT_CHANGE_MS, matchedAt))
      faults.push(`${orderRef} was meant for another account.`);
    const entries = group.filter(({ side }) => side === 'buy');
    const sent = (entries.length > 0 ? entries : group).filter((order) => !isChange(order));
    if (sent.length > 1) faults.push(`${orderRef} was sent ${sent.length} times.`);
    if (entries.length === 0) faults.push(...checkExit(strategy, orderRef, evidence));
    else if (strategy.kind === 'entry')
      faults.push(...checkEntry(strategy, orderRef, group, evidence));
    else if (!isVisit(strategy, orderRef, evidence))
      faults.push(`${orderRef} bought without a reason.`);
    return faults;
  });
};

/** Whether a strategy has bought what it sells a minute later. It may close a position at any time after. */
function isVisit(strategy: ClientStrategyPlan, orderRef: string, evidence: Evidence): boolean {
  if (strategy.kind !== 'flat' || !strategy.buysBefore) return false;
  const lateMs = findMatchTime(orderRef) + 60_000 - timeOf(evidence.plan, strategy.minute * 60);
  return Math.abs(lateMs) < 60_000 || (lateMs > 0 && mayCloseShort(evidence, strategy, orderRef));
}

function checkEntry(
  strategy: EntryPlan,
  orderRef: string,
  group: readonly PlacedOrder[],
  evidence: Evidence,
): string[] {
  const { market, startTime } = evidence;
  const { symbol, side, size } = strategy;
  const level = levelOf(strategy, market.priceAt(symbol, startTime));
  const prices = listPrices(evidence, symbol, findMatchTime(orderRef));
  const { quantity } = group[0]!;
  const isWanted =
    'shares' in size
      ? quantity === size.shares
      : // Sized by the price of the match.
        prices.some((price) => quantity === Math.floor(size.cash / price));
  return [
    ...(prices.some((price) => isBeyond(strategy, price, level))
      ? []
      : [`${orderRef} bought, but the price wasn't ${side} ${level}.`]),
    ...(isWanted ? [] : [`${orderRef} is for ${quantity} shares, not ${JSON.stringify(size)}.`]),
    ...checkStopLoss(strategy, orderRef, group, evidence),
  ];
}

function checkStopLoss(
  { symbol, stopPercent, mode }: EntryPlan,
  orderRef: string,
  group: readonly PlacedOrder[],
  evidence: Evidence,
): string[] {
  const { placedAt, filled, isOpen } = group[0]!;
  const stop = group.find(({ stopPrice, side }) => side === 'sell' && stopPrice !== null);
  // An entry may be cancelled before its exits are sent.
  if (!stop && !isOpen && filled === 0) return [];
  if (!stop) return [`${orderRef} was sent without its stop-loss.`];
  const prices =
    mode === 'manual'
      ? listPrices(evidence, symbol, placedAt, evidence.startTime)
      : listPrices(evidence, symbol, findMatchTime(orderRef));
  const isRight = prices.some(
    (price) => Math.abs(price * (1 - stopPercent / 100) - stop.stopPrice!) < ROUNDING,
  );
  return isRight || evidence.computer.person.ownProtection.has(symbol)
    ? []
    : [`${orderRef} has its stop-loss at ${stop.stopPrice}, not at ${stopPercent} %.`];
}

const isBeyond = ({ side }: EntryPlan, price: number, level: number) =>
  side === 'above' ? price > level : price < level;

/** A strategy closes its position at a set time, at a gain, or when the price is back at its level. */
function checkExit(strategy: ClientStrategyPlan, orderRef: string, evidence: Evidence): string[] {
  const { plan, market, startTime } = evidence;
  const { symbol } = strategy;
  const matchedAt = findMatchTime(orderRef);
  if (strategy.kind === 'flat' && matchedAt >= timeOf(plan, strategy.minute * 60)) return [];
  if (strategy.kind === 'entry') {
    const prices = listPrices(evidence, symbol, matchedAt);
    const level = levelOf(strategy, market.priceAt(symbol, startTime));
    if (strategy.leavesAtLevel && prices.some((price) => !isBeyond(strategy, price, level)))
      return [];
    const changes = [...evidence.fills, ...evidence.entered]
      .filter((one) => one.symbol === symbol && one.time < matchedAt)
      .map(({ time }) => time)
      .filter((time) => time > matchedAt - MAX_AGE_MS);
    // IB adds its fee to the average price some time after the fill.
    const fills = evidence.fills.map((fill) => ({ ...fill, fee: 0 }));
    const averagePrices = [matchedAt - MAX_AGE_MS, ...changes].flatMap((time) =>
      [evidence, { ...evidence, fills }].map(
        (events) => findHolding(symbol, time, events)?.averagePrice ?? Infinity,
      ),
    );
    const least = (strategy.gainPercent ?? Infinity) - ROUNDING;
    if (averagePrices.some((paid) => prices.some((price) => (price / paid - 1) * 100 > least)))
      return [];
  }
  return [`${orderRef} closed ${symbol} without a reason.`];
}

const sampleTime = (time: number) => Math.floor(time / SAMPLE_MS) * SAMPLE_MS;

/**
 * Returns the prices since a time that a window may have had, latest first: while it slept, its feed
 * was down or nobody traded, it kept older ones.
 */
function listPrices(
  { clock, market }: Evidence,
  symbol: string,
  time: number,
  since = time - MAX_AGE_MS,
): number[] {
  const prices: number[] = [];
  let heardMs = 0;
  for (let at = sampleTime(time); at >= since && heardMs < MAX_AWAKE_AGE_MS; at -= SAMPLE_MS) {
    prices.push(market.latestPrice(symbol, at));
    const hasNews = market.isTrading(symbol, at) && !market.findFeedFault(at);
    if (hasNews) heardMs += clock.countAwakeMs(at, Math.min(at + SAMPLE_MS, time));
  }
  return prices;
}
