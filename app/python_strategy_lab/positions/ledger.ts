/** Follows whose shares an account holds in one symbol, over days, nights and splits. */
import { etDateOf } from '../../shared/market-time';
import type { RunnerPosition } from '../types';
import {
  applyFills,
  countAll,
  sumFills,
  type Balance,
  type ClosedTrade,
  type OrderFill,
} from './balance';

/** One symbol of one account. */
export interface Ledger {
  /** The day of the fills, in Eastern Time. */
  date: string;
  /** Before these fills. */
  opening: Balance;
  fills: OrderFill[];
  /** What the strategies' open orders may still trade, perhaps while nobody looks. */
  resting: OrderFill[];
  averageCost: number | null;
  /** Of earlier days. */
  trades: ClosedTrade[];
  /** As the strategies see them, by their ids. */
  positions: Record<string, RunnerPosition>;
}

/** What the broker says about one symbol. */
export interface Reading extends Pick<Ledger, 'date' | 'fills' | 'resting' | 'averageCost'> {
  time: string;
  shares: number;
  /** The orders of approved signals. Some were never sent. */
  approved: OrderFill[];
}

/** At first, all shares are the user's. */
export const openLedger = (date: string, user = 0): Ledger => ({
  date,
  opening: { strategies: {}, user },
  fills: [],
  resting: [],
  averageCost: null,
  trades: [],
  positions: {},
});

/** Returns what is held now, and the trades of the ledger's day. */
const settle = ({ opening, fills }: Ledger) => applyFills(opening, fills);

export const currentBalance = (ledger: Ledger) => settle(ledger).balance;

/** Oldest first. */
export const listTrades = (ledger: Ledger) => [...ledger.trades, ...settle(ledger).trades];

/** Anything smaller is a rounding error. */
const MIN_SHARES = 1e-6;

const isSameOrder =
  ({ orderId }: OrderFill) =>
  (other: OrderFill) =>
    other.orderId === orderId;

/**
 * Returns the factor by which a split has multiplied the shares, or 1. Only a split changes their
 * number but not what they have cost.
 */
function findSplit(ledger: Ledger, averageCost: number | null, shares: number): number {
  const held = countAll(ledger.opening);
  if (!ledger.averageCost || !averageCost || Math.abs(shares - held) < 1) return 1;
  const factor = ledger.averageCost / averageCost;
  // Parts of shares are paid out.
  return Math.abs(held * factor - shares) < 1 ? factor : 1;
}

function mapValues<Value>(record: Record<string, Value>, change: (value: Value) => Value) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
}

function split(ledger: Ledger, factor: number): Ledger {
  const toPrice = (price: number | null) => price && price / factor;
  const { strategies, user } = ledger.opening;
  return {
    ...ledger,
    opening: {
      user: user * factor,
      strategies: mapValues(strategies, (own) => ({
        ...own,
        shares: own.shares * factor,
        price: toPrice(own.price),
      })),
    },
    positions: mapValues(ledger.positions, (position) => ({
      ...position,
      stop_loss: toPrice(position.stop_loss),
      take_profit: toPrice(position.take_profit),
    })),
  };
}

/**
 * Explains shares that came or went while nobody looked, as when an order fills after the app was
 * closed: by the strategies' orders of that time, else by the user.
 */
function explain(missing: number, held: number, earlier: Ledger, now: Reading): OrderFill[] {
  if (Math.abs(missing) < MIN_SHARES) return [];
  const known = [...earlier.fills, ...earlier.resting, ...now.fills, ...now.resting];
  const justSent = now.approved.filter(
    ({ cause, time }) =>
      (etDateOf(time) ?? '') >= earlier.date &&
      !known.some((order) => order.cause?.signalId === cause?.signalId),
  );
  const cost = (now.averageCost ?? 0) * now.shares - (earlier.averageCost ?? 0) * held;
  const isCostKnown = now.fills.length === 0 && cost / missing > 0;
  const { time } = now;
  const fills: OrderFill[] = [];
  let left = missing;
  for (const order of [...earlier.resting, ...justSent]) {
    const isThis = isSameOrder(order);
    const ended =
      order.shares - sumFills([...now.resting.filter(isThis), ...now.fills.filter(isThis)]);
    if (ended * left <= 0) continue;
    const shares = Math.sign(left) * Math.min(Math.abs(left), Math.abs(ended));
    const price = order.cause?.isEntry && isCostKnown ? cost / missing : order.price;
    fills.push({ ...order, shares, price, time });
    left -= shares;
  }
  const byHand = { orderId: `unknown ${time}`, price: null, reason: 'broker_exit' };
  return left === 0 ? fills : [...fills, { ...byHand, shares: left, time }];
}

const startNewDay = (ledger: Ledger, date: string): Ledger => ({
  ...ledger,
  date,
  opening: currentBalance(ledger),
  fills: [],
  trades: listTrades(ledger),
});

/** Returns the ledger as of a new reading of the account. */
export function followAccount(earlier: Ledger, now: Reading): Ledger {
  const { date, resting, averageCost } = now;
  const isNewDay = date !== earlier.date;
  let ledger = isNewDay ? startNewDay(earlier, date) : earlier;
  // A broker that has restarted may list fewer of the day's fills.
  const unlisted = ledger.fills.filter((fill) => !now.fills.some(isSameOrder(fill)));
  const fills = [...unlisted, ...now.fills];
  const held = now.shares - sumFills(fills);
  if (isNewDay || fills.length === 0) ledger = split(ledger, findSplit(ledger, averageCost, held));
  const before = countAll(ledger.opening);
  const changes = () => explain(held - before, before, earlier, now);
  if (isNewDay) {
    const { balance, trades } = applyFills(ledger.opening, changes());
    ledger = { ...ledger, opening: balance, trades: [...ledger.trades, ...trades] };
  } else if (sumFills(fills) === sumFills(earlier.fills)) {
    // Else the account may only be behind a new fill.
    fills.push(...changes());
  }
  return { ...ledger, fills, resting, averageCost };
}
