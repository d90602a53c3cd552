/** What has changed a position although nobody has just traded it. */
import type { PositionChange } from '../shared/broker-records';
import { etDateOf, etToInstant } from '../shared/market-time';
import { round } from '../shared/numbers';
import { isRecent } from '../shared/recency';
import { countAll, isEntry, MIN_SHARES, sumFills, type OrderFill } from './balance';
import { currentBalance, isSameOrder, type Ledger } from './ledger';

/**
 * Whoever trades has the app open, or opens it within this time. An open page may read the account only once a
 * minute, and a reading may fail.
 */
const NEAR_MS = 300_000;

/** Nobody reads a notice sooner. */
const READ_MS = 120_000;

const WEEK_MS = 7 * 86_400_000;

/** A position that is gone may never change again. One that has turned around stays a warning. */
const isNews = ({ before, after, foundAt }: PositionChange, time: string) =>
  before * after < 0 || isRecent(Date.parse(foundAt), WEEK_MS, Date.parse(time));

/** A part of a share or coin without a fill comes from a dividend or fee, or was paid out after a split. */
const isPart = ({ price, shares }: OrderFill) => price === null && Math.abs(shares) < 1;

const isNothing = (shares: number) => Math.abs(shares) < MIN_SHARES;

/**
 * Whether somebody has just moved the take-profit to where it filled: none fills at a worse price than its own.
 * Alpaca gives it a new id with each change.
 */
function wasMoved({ reason, price, shares }: OrderFill, resting: readonly OrderFill[]): boolean {
  const isTarget = (order: Pick<OrderFill, 'reason'>) => order.reason === 'broker_take_profit';
  const isWorse = (target: OrderFill) => Math.sign(shares) * (price! - target.price!) > MIN_SHARES;
  const targets = resting.filter(isTarget);
  return isTarget({ reason }) && targets.length > 0 && targets.every(isWorse);
}

/** A stop-loss or take-profit waits for its price, so it surprises also those who look. */
const isExit = (fill: OrderFill, resting: readonly OrderFill[]) =>
  fill.reason === 'broker_exit' ? fill.isStopOrder && !isEntry(fill) : !wasMoved(fill, resting);

/**
 * Splits a reading's new fills, oldest first, after the last one that was nobody's doing. What was traded between
 * the missed ones belongs to them.
 */
function splitFills(
  newFills: readonly OrderFill[],
  { resting, seenAt = 0 }: Ledger,
  now: number,
  isShown: boolean,
): { missed: OrderFill[]; later: OrderFill[] } {
  const wasAway = !isShown || !isRecent(seenAt, NEAR_MS, now);
  const looks = isShown ? [seenAt, now] : [seenAt];
  const isMissed = (fill: OrderFill) => {
    // The broker hasn't listed it: nobody knows when it has filled, or whether somebody has removed the shares.
    if (fill.isEstimated || fill.price === null) return wasAway;
    const filledAt = Date.parse(fill.time);
    const order = resting.find(isSameOrder(fill));
    const hasWaited = order && filledAt - Date.parse(order.time) >= NEAR_MS;
    // Whoever was there may have sent it.
    const wasSeen = looks.some((look) => Math.abs(filledAt - look) < NEAR_MS);
    return isExit(fill, resting) || (wasAway && (hasWaited || !wasSeen));
  };
  const end = newFills.findLastIndex(isMissed) + 1;
  return { missed: newFills.slice(newFills.findIndex(isMissed), end), later: newFills.slice(end) };
}

/** Only fills in one direction have an average price. */
function averagePrice(fills: readonly Pick<OrderFill, 'shares' | 'price'>[]): number | null {
  const total = sumFills(fills);
  let worth = 0;
  for (const { shares, price } of fills) {
    if (price === null || shares * total <= 0) return null;
    worth += price * shares;
  }
  return worth / total;
}

/**
 * Returns what a reading's new fills, oldest first, have made of a position without anybody's doing. An earlier
 * change stays for a week, unless the user trades the symbol. If nobody can have read it yet, it is one with what
 * goes on from there. `isShown` tells whether a page shows the reading: on a Mac, the server goes on without one.
 */
export function findMissedChange(
  { symbol, time }: { symbol: string; time: string },
  earlier: Ledger,
  ledger: Ledger,
  newFills: readonly OrderFill[],
  isShown: boolean,
): PositionChange | undefined {
  const { instrument, missedChange } = ledger;
  const known = missedChange && isNews(missedChange, time) ? missedChange : undefined;
  const { missed, later } = splitFills(newFills, earlier, Date.parse(time), isShown);
  const trades = missed.filter((fill) => !isPart(fill));
  if (isNothing(sumFills(trades))) {
    const byHand = newFills.filter((fill) => !fill.cause && !isPart(fill));
    return isNothing(sumFills(byHand)) ? known : undefined;
  }
  const { seenAt = 0 } = earlier;
  const unread = known && Date.parse(known.foundAt) > seenAt - READ_MS ? known : undefined;
  const all = unread ? [{ ...unread, shares: unread.after - unread.before }, ...trades] : trades;
  const after = round(countAll(currentBalance(ledger)) - sumFills(later), 6);
  const before = unread?.before ?? round(after - sumFills(missed), 6);
  if (isNothing(after - before)) return undefined;
  const { time: tradedAt } = trades.at(-1)!;
  // What was traded at an unknown time before today is booked at midnight.
  const isTimeKnown = Date.parse(tradedAt) !== etToInstant(etDateOf(tradedAt)!);
  return {
    symbol,
    instrument,
    foundAt: time,
    tradedAt: isTimeKnown ? tradedAt : undefined,
    before,
    after,
    price: averagePrice(all),
    isEstimated: all.some((fill) => fill.isEstimated),
  };
}
