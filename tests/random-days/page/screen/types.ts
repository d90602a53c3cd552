import type {
  AccountName,
  BrokerOrder,
  MissingExit,
  PositionChange,
} from '../../../../app/shared/broker-records';
import type { OrderSide, OrderType } from '../../../../app/shared/manual-orders';
import type { StrategySignal } from '../../../../app/shared/python-strategy-signals';
import type { ClientStrategyEvaluation } from '../../../../app/shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../../app/shared/strategy-executions';

import type { PriceAlert } from '../../people/person';

export interface TicketEntries {
  side: OrderSide;
  quantity: number;
  orderType: OrderType;
  /** From the current price. */
  pricePercent: number;
  /** Sends a market order as a limit order. */
  locksPrice: boolean;
  stopLossPercent: number | null;
  takeProfitPercent: number | null;
}

/** What the order ticket says that its button does. */
export interface ShownTicket {
  symbol: string;
  side: OrderSide;
  quantity: number;
  orderType: OrderType;
  /** The limit or trigger, or for a market order the last price. */
  price: number;
  /** Whether a market order is sent with that price as its limit. */
  isPriceLocked: boolean;
  stopLossPrice: number | null;
  takeProfitPrice: number | null;
  /** The order that it changes, in place of sending a new one. */
  editedId: string | null;
  /** The account that the ticket names. Its key is that of the positions beside it, if they are its own. */
  account: { [Field in keyof AccountName]: string | null };
  /** The reference of a signal's order. */
  orderRef: string | null;
  /** Whether the order closes what a Python strategy holds. */
  isSignalExit: boolean;
  /** What it says about the order before that is sent. */
  hints: readonly string[];
}

/** The order ticket and the cards of the working orders. */
export interface Hands {
  /** Opens the ticket for a new order. */
  selectSymbol: (symbol: string) => void;
  /** Returns the id of the new alert. */
  armAlert: (alert: Omit<PriceAlert, 'at' | 'id'>) => string;
  /** Null while it waits. */
  findFiring: (alertId: string) => number | null;
  /** Changes these fields of the ticket. Returns true, since it has an order then. */
  enter: (entries: Partial<TicketEntries>) => true;
  /** Null while the button can't be pressed. */
  readTicket: () => ShownTicket | null;
  /** `detail` counts the clicks of a double click, as in a browser. */
  clickSend: (detail: 1 | 2) => void;
  /** Opens an order in the ticket, at another price if it was dragged there on the chart. */
  editOrder: (order: BrokerOrder, price?: number) => void;
  cancelOrder: (order: BrokerOrder) => void;
  /** Python strategies' signals that wait for an answer, newest first. */
  listSignals: () => readonly StrategySignal[];
  /** Opens its order in the ticket. */
  approveSignal: (signal: StrategySignal) => void;
  dismissSignal: (signal: StrategySignal) => void;
  /** What the screen says about refused orders, missing exits, and exits of strategies that weren't sent. */
  readNotices: () => string[];
  /** Clicks on an order that has ended, which fills the ticket. Returns whether there is one. */
  fillTicketAgain: () => boolean;
}

type Figures<Name extends string> = Record<Name, number | null>;

export interface ShownPosition extends Figures<
  'averageCost' | 'marketPrice' | 'unrealizedPnL' | 'dailyPnL'
> {
  symbol: string;
  quantity: number;
}

export type ShownAccount = Figures<
  'netLiquidation' | 'cashBalance' | 'realizedPnL' | 'unrealizedPnL' | 'dailyPnL'
>;

export interface ShownStrategies {
  runs: readonly ClientStrategyEvaluation[];
  /** Their orders of this visit, and today's entries that a daily limit has held back. */
  records: readonly StrategyExecutionRecord[];
  /** Those whose card asks for approval. */
  approvals: readonly StrategyExecutionRecord[];
  /** Those whose card says that they have failed. */
  failures: readonly StrategyExecutionRecord[];
  /** The ids of those that ask whether they may use real money. */
  awaitingConsent: readonly string[];
}

/** What a user sees and can do in one window. */
export interface Screen extends Hands {
  /** From now on the user looks at it. */
  look: () => void;
  /** Whether it shows the home screen, and not research, charts or the settings. */
  isHome: () => boolean;
  leaveHome: () => void;
  comeHome: () => void;
  /** The figures of the position cards. */
  describePositions: () => readonly ShownPosition[];
  /** The figures of the account tile; null while unknown. */
  describeAccount: () => ShownAccount | null;
  /** Those that can still fill. */
  listOrders: () => readonly BrokerOrder[];
  /** The shares that the screen names because they lack an exit. */
  listMissingExits: () => readonly MissingExit[];
  /** The positions that have changed while the app was closed. */
  listMissedChanges: () => readonly PositionChange[];
  readStrategies: () => ShownStrategies;
  approve: (id: string) => void;
  reject: (id: string) => void;
}

export interface ScreenOptions {
  /** While nobody looks, the page follows only what strategies need. */
  isWatched: boolean;
  /** Hears of each warning and error of the ticket. */
  onWarning: (symbol: string, text: string) => void;
  /** Hears of each symbol that is selected, first of all of the one from the last visit. */
  onSelect: (symbol: string) => void;
}
