import type { EnteredPosition, Fill } from '../judge/ledger';

/** A broker of the day, with the user's account there. */
export interface DayBroker {
  /** Begins its work, before the first server starts. */
  open?: () => Promise<void>;
  /** The settings that make it the active broker. */
  environment: Record<string, string>;
  /** All that it has executed, oldest first. */
  listFills: () => readonly Fill[];
  /** The shares that its open orders can still trade, by order id. */
  listOpenOrders?: () => ReadonlyMap<string, number>;
  /** The positions that the user has entered or removed there, or that a split has changed. */
  listEntered?: () => readonly EnteredPosition[];
  /** Whether it knew a price of that day when it filled an order. */
  hasPriceAt?: (symbol: string, time: number) => boolean;
  /** The price at which it values a symbol; undefined if it has none. */
  findPrice: (symbol: string) => number | undefined;
}

/** The cash of each new account. */
export const STARTING_CASH = 100_000;
