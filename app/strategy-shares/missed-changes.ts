/** What was traded while no page showed an account. */
import type { PositionChange } from '../shared/broker-records';
import { round } from '../shared/numbers';
import { isRecent } from '../shared/recency';
import { countAll, MIN_SHARES, sumFills, type OrderFill } from './balance';
import { currentBalance, type Ledger } from './ledger';

/** After this long without a reading for a page, the app was closed, or the computer asleep. */
const ABSENCE_MS = 600_000;

/** What fills so soon after a reading was seen by the user, or sent just before the computer slept. */
const MAX_READING_GAP_MS = 60_000;

/** Too short for the user to trade in. */
const OPENING_MS = 5_000;

const WEEK_MS = 7 * 86_400_000;

/** A position that is gone may never change again. One that has turned around stays a warning. */
const isNews = ({ before, after, foundAt }: PositionChange, time: string) =>
  before * after < 0 || isRecent(Date.parse(foundAt), WEEK_MS, Date.parse(time));

/** How a page shows an account. Milliseconds since 1970. */
export interface Showing {
  since: number;
  /** The last reading. */
  at: number;
  /** Since when nobody had seen the account before. */
  missedSince: number;
}

/** Follows a reading for a page. */
export function followShowing(last: Showing | undefined): Showing {
  const now = Date.now();
  if (last && isRecent(last.at, ABSENCE_MS, now)) return { ...last, at: now };
  return { since: now, at: now, missedSince: findMissedSince(last) };
}

/**
 * Returns since when the fills of a reading were missed. On a Mac, the server goes on without a page, and
 * nobody sees what it reads. Nor does anybody see what fills as the page opens: in the simulation, an order has
 * waited for a price until then.
 */
export function findMissedSince(showing: Showing | undefined, isShown = false): number {
  if (!showing) return -Infinity;
  if (!isShown) return showing.at + MAX_READING_GAP_MS;
  return isRecent(showing.since, OPENING_MS, Date.now()) ? showing.missedSince : Infinity;
}

/** A part of a share or coin without a fill comes from a dividend or fee, or was paid out after a split. */
const isPart = ({ price, shares }: OrderFill) => price === null && Math.abs(shares) < 1;

const isNothing = (shares: number) => Math.abs(shares) < MIN_SHARES;

/**
 * Returns what the missed ones of a reading's new fills have made of a position. The ledger already has
 * them. What an earlier reading has found stays for a week, unless it is traded again, and counts with that if no
 * page has shown it.
 */
export function findMissedChange(
  { symbol, time }: { symbol: string; time: string },
  ledger: Ledger,
  newFills: readonly OrderFill[],
  missedSince: number,
): PositionChange | undefined {
  const { instrument, missedChange: known } = ledger;
  const held = countAll(currentBalance(ledger));
  const trades = newFills.filter((fill) => !isPart(fill));
  const isMissed = ({ price, time: filledAt }: OrderFill) =>
    price === null ? missedSince < Infinity : Date.parse(filledAt) >= missedSince;
  const hasNews = [newFills, trades].every((fills) => !isNothing(sumFills(fills.filter(isMissed))));
  if (!hasNews)
    return known && isNothing(sumFills(trades)) && isNews(known, time) ? known : undefined;
  const isUnseen = known && missedSince > -Infinity && Date.parse(known.foundAt) >= missedSince;
  const earlier = isUnseen ? [{ ...known, shares: known.after - known.before }] : [];
  const change = sumFills([...earlier, ...newFills.filter(isMissed)]);
  const missed = [...earlier, ...trades.filter(isMissed)];
  const traded = sumFills(missed);
  if (isNothing(change) || isNothing(traded)) return undefined;
  // Only fills in one direction have an average price.
  const worth = missed.reduce(
    (sum, { shares, price }) =>
      sum + (price === null || shares * traded < 0 ? NaN : price * shares),
    0,
  );
  return {
    symbol,
    instrument,
    foundAt: time,
    before: round(held - change, 6),
    after: round(held, 6),
    price: Number.isNaN(worth) ? null : worth / traded,
    isEstimated: missed.some((fill) => fill.isEstimated),
  };
}
