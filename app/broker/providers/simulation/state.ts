/** The stored simulation account, a single JSON record. */
import type { BrokerExecution, OrderRole } from '../../../shared/broker-records';
import type { OrderSide, OrderType } from '../../../shared/manual-orders';
import { etDateOf } from '../../../shared/market-time';
import type { SimulationBrokerConfig } from '../../types';
import type { DailyBaseline } from './daily-baseline';
import { roundMoney } from './figures';

/** ISO 8601 in UTC, with milliseconds. */
type Timestamp = string;

/** The account's day begins at midnight ET. */
export const dateOf = (time: Timestamp): string => etDateOf(time)!;

export interface SimulationPosition extends DailyBaseline {
  symbol: string;
  /** Negative for a short position, never 0. */
  quantity: number;
  /** Per share, not rounded to a valid price. */
  averageCost: number;
  /** Net of commissions. */
  realizedPnL: number;
  /** When the order that opened the position filled. */
  openTime: Timestamp | null;
  /** Only set for positions that were entered by hand. */
  importedAt?: Timestamp;
  importedPosition?: true;
}

export interface SimulationLastPrice {
  price: number;
  previousClose: number | null;
  /** The source of the price, and whether it is live or delayed there. */
  provider: string;
  dataMode: string;
  updatedAt: Timestamp;
}

export interface SimulationOrder {
  orderId: string;
  clientOrderId: string | null;
  orderRef: string | null;
  symbol: string;
  side: OrderSide;
  orderType: OrderType;
  quantity: number;
  /**
   * For a stop order, the limit that applies once it is triggered. Null fills it at the market
   * price.
   */
  limitPrice: number | null;
  /** The trigger of a stop order. */
  stopPrice: number | null;
  /** `Held` is an exit whose entry hasn't filled. */
  status: 'Submitted' | 'Held' | 'Filled' | 'Cancelled';
  /** 0 or the full quantity: there are no partial fills. */
  filled: number;
  avgFillPrice: number | null;
  parentId: string | null;
  role: OrderRole;
  /** Stored and reported only: orders never expire. */
  tif: string;
  /** Without it, stop orders and strategies' entries wait for regular hours. */
  outsideRth: boolean;
  /** For exits: `bracket` with both a take-profit and a stop-loss, `oto` with only one. */
  orderClass: 'bracket' | 'oto' | null;
  /** For exits: a fill cancels the other orders of the group. */
  ocaGroupId: string | null;
  /** Whether the trigger of a stop order has been reached. */
  triggered: boolean;
  createdAt: Timestamp;
  updatedAt: Timestamp;
  filledAt: Timestamp | null;
}

export interface SimulationExecution extends BrokerExecution {
  brokerOrderId: string;
  commission: number;
  /** Net of the commission, like `dailyRealizedPnL`. */
  realizedPnL: number;
  /** The fill's P&L measured from the daily baseline. */
  dailyRealizedPnL: number;
  orderTime: Timestamp;
  orderType: string;
  account: string;
  /** Fill ids restart in each epoch. */
  epochId: string;
}

/** A change of the account other than a trade. */
export type SimulationChange =
  | { type: 'account_reset'; reason: string }
  | {
      type: 'portfolio_import';
      mode: 'upsert';
      source: string;
      symbols: string[];
      positionCount: number;
      cashBalance: number | null;
    }
  | {
      type: 'portfolio_remove';
      source: string;
      symbols: string[];
      removedSymbols: string[];
      missingSymbols: string[];
    }
  | { type: 'cash_update'; source: string; cashBalance: number };

export type SimulationEvent = { id: string; timestamp: Timestamp } & SimulationChange;

/** The lists and maps may be mutated, but not the records in them: see `copyState`. */
export interface SimulationState {
  schemaVersion: 1;
  /** A new one starts with each reset. */
  epochId: string;
  accountId: string;
  createdAt: Timestamp;
  updatedAt: Timestamp;
  startingCash: number;
  cash: number;
  /** Since the epoch began, net of commissions. */
  realizedPnL: number;
  totalCommissions: number;
  nextOrderSeq: number;
  nextExecSeq: number;
  /** By `canonicalSymbol`, like `lastPrices`. A position keeps the spelling of its first order. */
  positions: Record<string, SimulationPosition>;
  /** Oldest first, each entry followed by its exits. */
  orders: SimulationOrder[];
  executions: SimulationExecution[];
  events: SimulationEvent[];
  lastPrices: Record<string, SimulationLastPrice>;
}

/** The settings and the time with which a change is made. */
export interface SimulationContext {
  settings: SimulationBrokerConfig;
  time: Timestamp;
}

export function createDefaultState(
  { settings, time }: SimulationContext,
  reason: string,
): SimulationState {
  const startingCash = roundMoney(settings.startingCash);
  const milliseconds = Date.parse(time);
  return {
    schemaVersion: 1,
    epochId: `SIM-${milliseconds}`,
    accountId: 'SIM-DEMO',
    createdAt: time,
    updatedAt: time,
    startingCash,
    cash: startingCash,
    realizedPnL: 0,
    totalCommissions: 0,
    nextOrderSeq: 1000,
    nextExecSeq: 1,
    positions: {},
    orders: [],
    executions: [],
    events: [{ id: `EVT-${milliseconds}`, type: 'account_reset', timestamp: time, reason }],
    lastPrices: {},
  };
}

/**
 * Returns a shallow copy to apply a change to. The records are shared, so they must never be
 * mutated.
 */
export function copyState(state: SimulationState): SimulationState {
  return {
    ...state,
    positions: { ...state.positions },
    orders: [...state.orders],
    executions: [...state.executions],
    events: [...state.events],
    lastPrices: { ...state.lastPrices },
  };
}
