/** The records of `createProtection`: one for each exit that protects shares, or was to. */
import type { AccountName, BrokerOrder, RefusedOrder } from '../../shared/broker-records';

interface ProtectiveExit {
  account: AccountName;
  /** As it is reported once it is missing. */
  order: RefusedOrder;
  /** When it came into its state. Milliseconds since 1970, like all times here. */
  since: number;
  /**
   * Whether its entry was still open when last seen, although the exit itself had ended. The entry may
   * fill days later.
   */
  awaitsEntry?: boolean | undefined;
}

/** A stop-loss that works until its day ends. After that, the broker lists it no more. */
export interface DayStop extends ProtectiveExit {
  state: 'working';
  endsAt: number;
  /** When the broker accepted it. Only until the broker lists it. */
  answeredAt?: number;
  /**
   * Only while its entry is unfilled: the shares held meanwhile, or null if unknown. The entry may fill
   * while nobody looks, and more shares tell so.
   */
  heldBefore?: number | null;
  /**
   * The shares held when the broker last listed it. Fewer after its day mean that it has filled, perhaps
   * while the app was closed. Missing in older records.
   */
  held?: number;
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
  /** Since when other exits seem to cover its shares. They may be listed before their own shares. */
  coveredSince?: number | undefined;
}

export type ExitRecord = DayStop | DisplacedExit | MissingExit;

/** Until then, a broker's lists may not show yet what has led to a record. */
export const SETTLING_MS = 60_000;
