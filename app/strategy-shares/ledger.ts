/** Follows whose shares an account holds in one symbol, over days, nights and splits. */
import type { Instrument, PositionChange } from '../shared/broker-records';
import { etDateOf, etToInstant } from '../shared/market-time';
import { isRecent } from '../shared/recency';
import { findPositionSplit, toSplitRatio } from '../shared/split-ratio';
import {
  applyFills,
  countAll,
  followCost,
  isEntry,
  MIN_SHARES,
  sumFills,
  toWholeShares,
  type Balance,
  type ClosedTrade,
  type OrderFill,
} from './balance';

/** A strategy's position. Its keys are those that strategies read. */
export interface RunnerPosition {
  side: 'flat' | 'long' | 'short';
  /** Whole shares. */
  quantity: number;
  entry_price: number | null;
  stop_loss: number | null;
  take_profit: number | null;
  /** The date of a bar. */
  entry_date: string | null;
  /** Bars since then. */
  bars_held: number;
  /** The date of the last bar among them. */
  bars_counted_until?: string;
  /** The entry signal whose fill opened this position; null for shares taken over from the user. */
  entry_signal_id?: string | null;
}

/** One symbol of one account. */
export interface Ledger {
  /** The day of the fills, in Eastern Time. */
  date: string;
  /** Before these fills. */
  opening: Balance;
  fills: OrderFill[];
  /** What open orders may still trade, perhaps while nobody looks. */
  resting: OrderFill[];
  averageCost: number | null;
  /** Before these fills. Earlier versions didn't keep it. */
  openingCost?: number | null;
  /** When an order was last seen to fill. Missing before any has. */
  filledAt?: string;
  /** The newest of the fills with which the account has last agreed. */
  agreedAt?: string;
  /** Of earlier days, until they are on the scoreboard. */
  trades: ClosedTrade[];
  /** As the strategies see them, by their ids. */
  positions: Record<string, RunnerPosition>;
  /** Simulation only: a reset begins another one. */
  epochId?: string;
  instrument?: Instrument;
  /** What was traded while the app was closed, as long as it is news. */
  missedChange?: PositionChange;
  /** When a page last showed the account, to the minute, in ms since 1970. Earlier versions didn't keep it. */
  seenAt?: number;
}

/** What the broker says about one symbol. */
export interface Reading extends Pick<
  Ledger,
  'date' | 'fills' | 'resting' | 'averageCost' | 'epochId' | 'instrument'
> {
  time: string;
  shares: number;
  /** Since the ledger's day, without today's, as far as the broker still lists them. */
  earlierFills: OrderFill[];
  /** The strategies' completed orders that have filled. Some brokers list those of earlier days. */
  filled: Pick<OrderFill, 'cause' | 'reason'>[];
  /** The orders of approved signals. Some were never sent. */
  approved: OrderFill[];
}

/** At first, all shares are the user's. Without a date, it begins before all fills that are known. */
export const openLedger = (date: string, user = 0): Ledger => ({
  date,
  opening: { strategies: {}, user },
  fills: [],
  resting: [],
  averageCost: null,
  trades: [],
  positions: {},
});

/** Whether nothing would be lost without it. */
export const isEmpty = ({ opening, fills, resting, trades, positions, missedChange }: Ledger) =>
  !missedChange &&
  Math.abs(opening.user) < MIN_SHARES &&
  [opening.strategies, fills, resting, trades, positions].every(
    (records) => Object.keys(records).length === 0,
  );

/** Returns what is held now, and the trades of the ledger's day. */
const settle = ({ opening, fills }: Ledger) => applyFills(opening, fills);

export const currentBalance = (ledger: Ledger) => settle(ledger).balance;

/** Returns what the day's orders have earned by share. */
export const followCosts = ({ opening, openingCost = null }: Ledger, fills: readonly OrderFill[]) =>
  followCost(countAll(opening), openingCost, fills);

/** Oldest first. */
export const listTrades = (ledger: Ledger) => [...ledger.trades, ...settle(ledger).trades];

export const isSameOrder =
  ({ orderId }: OrderFill) =>
  (other: OrderFill) =>
    other.orderId === orderId;

/** A position may be behind its fills for so long. */
const MAX_LAG_MS = 20_000;

/** The smallest change of the average cost that must come from a split, if nothing was bought. */
const MIN_SPLIT = 1.4;

/** The fill that opened a position may have come after the last reading. */
const findCost = ({ averageCost, opening }: Ledger) =>
  averageCost ?? Object.values(opening.strategies)[0]?.price ?? 0;

/**
 * Returns the factor by which a split has multiplied the shares, or 1. Sales leave the average cost as
 * it is, and purchases bring more shares than a split that would change it as much.
 */
function findSplit(
  ledger: Ledger,
  averageCost: number | null,
  shares: number,
  isCostCurrent: boolean,
): number {
  const held = countAll(ledger.opening);
  const earlierCost = findCost(ledger);
  // A position that others had hidden, or that has turned around, comes from orders.
  if (!earlierCost || !averageCost || held * shares <= 0) return 1;
  const factor = toSplitRatio(earlierCost / averageCost);
  const isPartlySold =
    isCostCurrent &&
    Math.max(factor, 1 / factor) >= MIN_SPLIT &&
    Math.abs(shares) < Math.abs(held * factor) + 1;
  if (isPartlySold) return factor;
  return findPositionSplit(
    { quantity: held, averageCost: earlierCost },
    { quantity: shares, averageCost },
  );
}

function mapValues<Value>(record: Record<string, Value>, change: (value: Value) => Value) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
}

function split(ledger: Ledger, factor: number): Ledger {
  const toPrice = (price: number | null) => price && price / factor;
  const strategies = mapValues(ledger.opening.strategies, (own) => ({
    ...own,
    shares: toWholeShares(own.shares * factor),
    price: toPrice(own.price),
  }));
  const user = countAll(ledger.opening) * factor - countAll({ strategies, user: 0 });
  return {
    ...ledger,
    averageCost: toPrice(ledger.averageCost),
    openingCost: toPrice(ledger.openingCost ?? null),
    opening: { strategies, user },
    resting: ledger.resting.map((order) => ({
      ...order,
      shares: order.shares * factor,
      price: toPrice(order.price),
    })),
    positions: mapValues(ledger.positions, (position) => ({
      ...position,
      stop_loss: toPrice(position.stop_loss),
      take_profit: toPrice(position.take_profit),
    })),
  };
}

/**
 * Explains shares that came or went while nobody looked, as when an order fills after the app was
 * closed: by the orders of that time, best by one of just that size, or by two that trade it together.
 */
function explain(missing: number, ledger: Ledger, earlier: Ledger, now: Reading): OrderFill[] {
  if (Math.abs(missing) < MIN_SHARES) return [];
  const known = [...earlier.fills, ...earlier.resting, ...now.fills, ...now.resting];
  const isMissed = (date: string) => date >= earlier.date && date < now.date;
  const justSent = now.approved.filter(
    ({ cause, shares, time }) =>
      isMissed(etDateOf(time) ?? '') &&
      // It may never have been sent, and shares may have come from elsewhere.
      toWholeShares(missing) / shares >= 1 &&
      !known.some((order) => order.cause?.signalId === cause?.signalId),
  );
  const cost = (now.averageCost ?? 0) * now.shares - findCost(ledger) * countAll(ledger.opening);
  const isCostKnown = now.fills.length === 0 && cost / missing > 0;
  // Either exit of a bracket may have closed the position.
  const rankOf = ({ cause, reason }: OrderFill) => {
    const isThis = (order: Reading['filled'][number]) =>
      order.cause?.signalId === cause?.signalId && order.reason === reason;
    return now.filled.some(isThis) ? 0 : reason === 'broker_take_profit' ? 2 : 1;
  };
  // At the latest: a deployment of this morning doesn't count the night's trades.
  const midnight = new Date(etToInstant(now.date)!).toISOString();
  const time = now.date === earlier.date ? now.time : midnight;
  const ended = [...ledger.resting, ...justSent]
    .toSorted((first, next) => rankOf(first) - rankOf(next))
    .map((order) => {
      const listed = [...now.resting, ...now.fills].filter(isSameOrder(order));
      const shares = toWholeShares(order.shares - sumFills(listed));
      return order.cause?.isEntry && isCostKnown
        ? { ...order, shares, price: cost / missing, time }
        : { ...order, shares, isEstimated: true, time };
    });
  const pairs = ended.flatMap((one, index) =>
    ended
      .slice(index + 1)
      .filter(({ cause }) => !cause || cause.signalId !== one.cause?.signalId)
      .map((other) => [one, other]),
  );
  const fills =
    [...ended.map((one) => [one]), ...pairs].find((set) => sumFills(set) === missing) ?? [];
  let left = missing - sumFills(fills);
  for (const order of ended) {
    const direction = Math.sign(left);
    const shares = direction * Math.min(toWholeShares(Math.abs(left)), direction * order.shares);
    if (shares * direction <= 0) continue;
    fills.push({ ...order, shares });
    left -= shares;
  }
  const byHand = { orderId: `unknown ${time}`, price: null, reason: 'broker_exit' };
  // What has come may have been there before what was sold since the account last agreed.
  const agreedAt = new Date(Date.parse(ledger.agreedAt ?? midnight) + 1).toISOString();
  const cameAt = agreedAt > midnight ? agreedAt : midnight;
  const byHandAt = left * now.shares > 0 ? cameAt : time;
  return left === 0 ? fills : [...fills, { ...byHand, shares: left, time: byHandAt }];
}

/**
 * Adds the listed fills to the known ones. A broker that has restarted may list fewer than before, and
 * whoever has lost the signals still knows whose shares these are.
 */
function mergeFills(known: readonly OrderFill[], listed: readonly OrderFill[]): OrderFill[] {
  const unlisted = known.filter((fill) => !listed.some(isSameOrder(fill)));
  const current = listed.map((fill) => ({ ...known.find(isSameOrder(fill)), ...fill }));
  // An exit may have the time of its entry.
  return [...unlisted, ...current].sort(
    (first, next) =>
      Date.parse(first.time) - Date.parse(next.time) ||
      Number(isEntry(next)) - Number(isEntry(first)),
  );
}

/** Returns the ledger after these fills, oldest first. */
function bookFills(ledger: Ledger, fills: OrderFill[]): Ledger {
  const past = { ...ledger, fills };
  const openingCost = followCosts(past, fills).cost ?? ledger.averageCost;
  return {
    ...past,
    openingCost,
    opening: currentBalance(past),
    fills: [],
    trades: listTrades(past),
  };
}

function startNewDay(ledger: Ledger, { date, earlierFills, ...now }: Reading): Ledger {
  // Later, only what was known of the order tells a stop from a target.
  const known = [...ledger.resting, ...ledger.fills];
  const listed = earlierFills.map((fill) => ({
    ...fill,
    reason: known.find(isSameOrder(fill))?.reason ?? fill.reason,
  }));
  const fills = mergeFills(ledger.fills, listed);
  const isMissedDay = ({ time }: OrderFill) => etDateOf(time)! > ledger.date;
  const missed = fills.filter(isMissedDay);
  const evening = bookFills(
    ledger,
    fills.filter((fill) => !isMissedDay(fill)),
  );
  // What has filled on later days may have followed a split.
  const held = now.shares - sumFills([...missed, ...now.fills]);
  const factor = findSplit(evening, now.averageCost, held, false);
  return { ...bookFills(split(evening, factor), missed), date };
}

/** Returns what orders have traded beyond the fills that were known. */
const listNewFills = (fills: readonly OrderFill[], known: readonly OrderFill[]) =>
  fills.flatMap((fill) => {
    const shares = fill.shares - (known.find(isSameOrder(fill))?.shares ?? 0);
    return Math.abs(shares) < MIN_SHARES ? [] : { ...fill, shares };
  });

/** Returns the ledger after a reading, and the fills that no earlier one had, oldest first. */
export function updateLedger(
  known: Ledger,
  now: Reading,
): { ledger: Ledger; newFills: OrderFill[] } {
  const { date, resting, averageCost, epochId, instrument = known.instrument } = now;
  // An account that was reset holds nothing, and uses its order ids again.
  const earlier =
    known.epochId && known.epochId !== epochId
      ? { ...openLedger(known.date), trades: listTrades(known) }
      : known;
  const isNewDay = date !== earlier.date;
  let ledger = isNewDay ? startNewDay(earlier, now) : earlier;
  let fills = mergeFills(ledger.fills, now.fills);
  const held = now.shares - sumFills(fills);
  if (isNewDay || fills.length === 0) {
    // A purchase after the last reading changes the average cost, too, as does the user's own entry.
    const isCostCurrent =
      isNewDay && now.earlierFills.every((fill) => earlier.fills.some(isSameOrder(fill)));
    ledger = split(ledger, findSplit(ledger, averageCost, held, isCostCurrent));
  }
  const missing = held - countAll(ledger.opening);
  const changes = () => explain(missing, ledger, earlier, now);
  const missed = isNewDay ? changes() : [];
  if (isNewDay) {
    const { balance, trades } = applyFills(ledger.opening, missed);
    const openingCost = followCosts(ledger, missed).cost;
    ledger = { ...ledger, opening: balance, openingCost, trades: [...ledger.trades, ...trades] };
  } else if (sumFills(fills) !== sumFills(earlier.fills)) {
    ledger = { ...ledger, filledAt: now.time };
  } else if (!isRecent(Date.parse(ledger.filledAt ?? ''), MAX_LAG_MS, Date.parse(now.time))) {
    fills = mergeFills([...fills, ...changes()], []);
  }
  const openingCost = fills.length === 0 ? averageCost : ledger.openingCost;
  if (Math.abs(missing) < MIN_SHARES) ledger = { ...ledger, agreedAt: fills.at(-1)?.time };
  return {
    ledger: { ...ledger, fills, resting, averageCost, openingCost, epochId, instrument },
    newFills: isNewDay
      ? mergeFills([], [...listNewFills(now.earlierFills, earlier.fills), ...missed, ...fills])
      : listNewFills(fills, earlier.fills),
  };
}
