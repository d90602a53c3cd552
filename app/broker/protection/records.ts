import type {
  AccountName,
  AccountSnapshot,
  BrokerOrder,
  BrokerPosition,
  CancelledEntry,
  DailyTradesSnapshot,
  MissingExit,
  ReplacedStop,
} from '../../shared/broker-records';
import type { OrderSide } from '../../shared/manual-orders';

/** Of a refused exit, little is known. */
export type LostOrder = Pick<BrokerOrder, 'orderId' | 'symbol' | 'action' | 'remaining'> &
  Partial<BrokerOrder>;

/** A stop-loss or take-profit that the broker has no more, although shares are to have it. */
export interface LostExit extends Pick<MissingExit, 'role' | 'cause' | 'reason'> {
  /** As the broker listed it last. */
  order: LostOrder;
  /** The shares that lack it. */
  quantity: number;
  /** When it is reported no more. Times are in milliseconds since 1970. */
  until?: number;
  /**
   * When an act of our own began that may take it away, as long as the outcome is open: the broker may
   * still list it.
   */
  displacedAt?: number;
  /** The act was a person's, who sells shares without an exit first. A strategy sells its own. */
  isByHand?: boolean;
  /** When the server cancelled or reduced it because its shares were gone. They may come back. */
  abandonedAt?: number;
  /** They were sold, perhaps on the phone. What is bought here then is bought without it. */
  isSold?: boolean;
}

export interface KnownOrder extends BrokerOrder {
  /** The most shares that it has been there to close. */
  closes?: number;
  /**
   * How many shares had been sold when it last wasn't too large: on that day, and since it was placed. `shares` are
   * those that were there, with what other orders had sold of them.
   */
  fitted?: { since: number; sold: number; shares?: number };
  /** How many were sold after that. */
  sold?: number;
  /** Whether other orders of ours have sold all that is gone since. */
  isSettled?: boolean;
  /** Since when it has been too large, and the size that would fit. The app may have been closed meanwhile. */
  tooLarge?: { since: number; fits: number };
}

export interface NotedExit {
  orderRef: string;
  /** Earlier versions didn't keep it. */
  side?: OrderSide;
  replaced?: readonly ReplacedStop[];
  date: string | null;
}

/** An account as it was last read, with the exits that have been sent since. */
export interface ProtectedAccount {
  account: AccountName;
  positions: readonly Pick<BrokerPosition, 'symbol' | 'position' | 'averageCost'>[];
  openOrders: readonly KnownOrder[];
  lost: readonly LostExit[];
  /** The orders that were sent to close shares, since the broker doesn't tell. */
  exits?: readonly NotedExit[];
  strategyShares?: DailyTradesSnapshot['strategyShares'];
  missedChanges?: DailyTradesSnapshot['missedChanges'];
  /** Entries of which the server has cancelled the rest, and how long they are reported. */
  endedEntries?: readonly { order: CancelledEntry; until: number }[];
}

/** What an account holds, and its orders. */
export type Reading = Pick<AccountSnapshot, 'positions'> &
  Pick<
    DailyTradesSnapshot,
    'openOrders' | 'refusedOrders' | 'executions' | 'strategyShares' | 'missedChanges'
  >;

export const keyOf = ({ broker, tradingMode, accountKey }: AccountName) =>
  [broker, tradingMode, accountKey].join(' ');

export const startAccount = ({ broker, tradingMode, accountKey }: AccountName) => ({
  account: { broker, tradingMode, accountKey },
  positions: [],
  openOrders: [],
  lost: [],
});
