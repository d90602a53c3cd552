/** The records of `createProtection`: one for each exit that protects shares, or was to. */
import type { AccountName, BrokerOrder, RefusedOrder } from '../../shared/broker-records';

interface ProtectiveExit {
  account: AccountName;
  /** As it is reported once it is missing. */
  order: RefusedOrder;
  /** When it came into its state. Milliseconds since 1970, like all times here. */
  since: number;
}

/** A stop-loss that works until its day ends. After that, the broker lists it no more. */
export interface DayStop extends ProtectiveExit {
  state: 'working';
  endsAt: number;
  /**
   * The position's size when the stop-loss was last seen, and the shares that its entry was still to
   * open. Fewer after its day mean that it has filled, or its entry hasn't, perhaps while the app was
   * closed. Missing in older records.
   */
  held?: number;
  opening?: number;
}

/** An act of our own changes it, or may take it away, and the outcome isn't settled yet. */
export interface DisplacedExit extends ProtectiveExit {
  state: 'displaced';
  /** As it was. `remaining` are the shares that it protected. */
  terms: BrokerOrder;
  /** Only if its entry was still open: how many shares had filled. More may follow. */
  entryFilled?: number;
  /** Of the position. Another cost means another position, for which the exit may be wrong. */
  averageCost: number | null;
  /** The reference of the order that it gave way to. Missing in older records. */
  gaveWayTo?: string | null;
}

export interface MissingExit extends ProtectiveExit {
  /** `settled` once its shares are covered or closed: the broker may go on to list its refusal. */
  state: 'missing' | 'settled';
}

export type ExitRecord = DayStop | DisplacedExit | MissingExit;
