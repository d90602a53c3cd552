import type { EnteredPosition, Fill } from '../judge/ledger';
import type { Prices } from '../judge/prices';

/** An order as the broker has it, whatever the product makes of it. */
export interface PlacedOrder {
  id: string;
  symbol: string;
  side: 'buy' | 'sell';
  quantity: number;
  filled: number;
  isOpen: boolean;
  /** Whether the broker has refused what it had accepted. */
  isRefused: boolean;
  /** Whether the broker ends it at the close. */
  endsWithDay: boolean;
  /** Where it triggers; null for an order that isn't a stop. */
  stopPrice: number | null;
  limitPrice: number | null;
  /** The order whose position it closes; null for one of its own. */
  entryId: string | null;
  orderRef: string | null;
  /** Milliseconds since 1970. */
  placedAt: number;
  /** When it filled or was cancelled, where the broker tells. */
  endedAt?: number;
}

/** A broker of the day, with the user's account there. */
export interface DayBroker {
  /** Begins its work, before the first server starts. */
  open?: () => Promise<void>;
  /** The settings that make it the active broker. */
  environment: Record<string, string>;
  /** When the user has opened or reset the account. It knows no earlier orders. */
  startedAt?: number;
  /** All that it has executed, oldest first. */
  listFills: () => readonly Fill[];
  /** All that it has accepted, oldest first. */
  listOrders: () => readonly PlacedOrder[];
  changes: {
    /** The positions that the user has entered or removed there, or that a split has changed. */
    list: readonly EnteredPosition[];
    /** Adds shares that no order has bought. The simulation has none. */
    receive?: (symbol: string, quantity: number, price: number) => void;
  };
  /** Whether cancelling one exit of a bracket cancels the other, which the screen says before. */
  cancelsExitsTogether?: boolean;
  /** What the user does at the broker itself. The simulation is nowhere else. */
  site?: {
    /** Trades at market; less than 0 shares are sold. */
    trade: (symbol: string, shares: number) => void;
    cancel: (id: string) => void;
    change: (id: string, prices: Prices) => void;
  };
  /** When it couldn't be reached, oldest first. */
  outages?: readonly { from: number; to: number }[];
  /** Whether it knew a price of that day when it filled an order. */
  hasPriceAt?: (symbol: string, time: number) => boolean;
  /** The price at which it values a symbol: NaN before one has come; undefined if it has its own. */
  findPrice: (symbol: string) => number | undefined;
  /** How old that may be. Defaults to 0. */
  maxPriceAgeMs?: number;
}

/** What there is before the user has set up a broker. */
export const noBroker: DayBroker = {
  environment: { BROKER_PROFILE: 'alpaca', ALPACA_API_KEY_ID: '' },
  listFills: () => [],
  listOrders: () => [],
  changes: { list: [] },
  findPrice: () => undefined,
};

/** How the references of orders begin that were sent at the broker's site. */
export const SITE_REFERENCE = 'SITE-';

export const STARTING_CASH = 100_000;

/** The user's accounts. Some have the same broker, and some of these also the same mode. */
export const ACCOUNTS = [
  'simulation',
  'alpaca',
  'alpacaOther',
  'alpacaLive',
  'ib',
  'ibOther',
] as const;
export type AccountId = (typeof ACCOUNTS)[number] | 'none';
