/** Whose shares an account holds in one symbol, and what has been traded since. */
import type { Instrument, PositionChange } from '../shared/broker-records';
import {
  applyFills,
  countAll,
  followCost,
  MIN_SHARES,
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
  /** What open orders may still trade, perhaps while nobody looks, and since when they are known. */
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
  /** What has changed the position without anybody's doing, as long as it is news. */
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
  /** The orders that have filled, or a part of them. Some brokers list those of earlier days. */
  filled: Pick<OrderFill, 'orderId' | 'cause' | 'reason'>[];
  /** The open and ended orders of which nothing has filled. */
  unfilled: Pick<OrderFill, 'orderId'>[];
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

/** Returns what the day's orders have earned with shares of strategies. */
export const listResults = (ledger: Ledger) => settle(ledger).results;

/** Returns what the day's orders have earned by share. */
export const followCosts = ({ opening, openingCost = null }: Ledger, fills: readonly OrderFill[]) =>
  followCost(countAll(opening), openingCost, fills);

/** Oldest first. */
export const listTrades = (ledger: Ledger) => [...ledger.trades, ...settle(ledger).trades];

export const isSameOrder =
  ({ orderId }: Pick<OrderFill, 'orderId'>) =>
  (other: Pick<OrderFill, 'orderId'>) =>
    other.orderId === orderId;
