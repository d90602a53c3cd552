/** The demo account as it is stored: one record that holds all. */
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
  /** Never 0; below it the position is short. */
  quantity: number;
  /** What a share cost on average, not rounded to a price. */
  averageCost: number;
  /** After commissions. */
  realizedPnL: number;
  /** When the order was given that opened it. */
  openTime: Timestamp | null;
  /** Only of positions that were entered by hand. */
  importedAt?: Timestamp;
  importedPosition?: true;
}

export interface SimulationLastPrice {
  price: number;
  previousClose: number | null;
  /** Where the price comes from, and how fresh it is there. */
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
  /** Of a stop order: what counts once it is triggered; the market without one. */
  limitPrice: number | null;
  /** The trigger of a stop order. */
  stopPrice: number | null;
  /** An exit is held until its order has filled. */
  status: 'Submitted' | 'Held' | 'Filled' | 'Cancelled';
  /** Orders fill whole. */
  filled: number;
  avgFillPrice: number | null;
  parentId: string | null;
  role: OrderRole;
  /** Only stored and reported; orders never expire and fill at any hour. */
  tif: string;
  outsideRth: boolean;
  /** Of exits: whether there are two or one. */
  orderClass: 'bracket' | 'oto' | null;
  /** Of exits: when one of the group fills, the others are cancelled. */
  ocaGroupId: string | null;
  /** The trigger of a stop order was reached once. */
  triggered: boolean;
  createdAt: Timestamp;
  updatedAt: Timestamp;
  filledAt: Timestamp | null;
}

export interface SimulationExecution extends BrokerExecution {
  brokerOrderId: string;
  commission: number;
  /** Less the commission, like the one of the day. */
  realizedPnL: number;
  /** What the fill adds to the result of its day. */
  dailyRealizedPnL: number;
  orderTime: Timestamp;
  orderType: string;
  account: string;
  /** Fill ids restart in each epoch. */
  epochId: string;
}

/** A change of the account that is no trade. */
export type SimulationEvent = { id: string; timestamp: Timestamp } & (
  | { type: 'account_reset'; reason: string }
  | {
      type: 'portfolio_import';
      mode: 'upsert';
      source: string;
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
  | { type: 'cash_update'; source: string; cashBalance: number }
);

/** Its lists and maps are changed, the records in them replaced: see `copyState`. */
export interface SimulationState {
  schemaVersion: 1;
  /** From one reset to the next. */
  epochId: string;
  accountId: string;
  createdAt: Timestamp;
  updatedAt: Timestamp;
  startingCash: number;
  cash: number;
  /** Of the epoch, after commissions. */
  realizedPnL: number;
  totalCommissions: number;
  nextOrderSeq: number;
  nextExecSeq: number;
  /** By `canonicalSymbol`, like the prices. A position keeps the spelling that opened it. */
  positions: Record<string, SimulationPosition>;
  /** In the order of their creation, exits behind their order. */
  orders: SimulationOrder[];
  executions: SimulationExecution[];
  events: SimulationEvent[];
  lastPrices: Record<string, SimulationLastPrice>;
}

/** What a change of the account goes by. */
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

/** A copy to try a change on. It shares the records, which is why nobody changes one. */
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
