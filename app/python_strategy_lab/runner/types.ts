import type {
  BrokerExecution,
  BrokerPosition,
  DailyTradesSnapshot,
} from '../../shared/broker-records';
import type { MarketBar } from '../../shared/market-bars';
import type { RunOnceReply } from '../../shared/python-strategies';
import type { StrategySignal } from '../../shared/python-strategy-signals';
import type { RunnerPosition } from '../types';

/** Identifies a feed. Deployments with the same four values share one. */
export interface StrategyFeedRequest {
  symbol: string;
  barSize: string;
  /** Calendar days. */
  lookbackDays: number;
  extendedHours: boolean;
}

export type BrokerTrades = Pick<
  DailyTradesSnapshot,
  'broker' | 'openOrders' | 'completedOrders' | 'executions'
>;

/** The positions include the fills of `trades`. */
export interface BrokerAccount {
  accountId: string | null;
  positions: Pick<BrokerPosition, 'symbol' | 'position' | 'averageCost'>[];
  trades: BrokerTrades;
}

/** What a tick reads, and whom it notifies. */
export interface TickSources {
  /** Oldest first. */
  getBars: (request: StrategyFeedRequest) => Promise<MarketBar[]>;
  /** Rejects when the broker can't be read. Without it the position is modelled. */
  getAccount?: () => Promise<BrokerAccount>;
  /** Lists the fills since then, as far as the broker still knows them. */
  getFills?: (since: number) => Promise<BrokerExecution[]>;
  onSignal?: (signal: StrategySignal) => void;
}

export type StrategyTickResult = Omit<RunOnceReply, 'success'> & { lastBarDate?: string };

export interface Exit {
  price: number;
  reason: string;
  barDate: string;
}

/** What `evaluate` returned, as `helper_lib/strategy_lab/decisions.py` has read it. */
export interface StrategyDecision {
  action: 'enter_long' | 'enter_short' | 'exit' | 'hold';
  /** Those that the strategy named. Null removes a level. */
  levels: Partial<Pick<RunnerPosition, 'stop_loss' | 'take_profit'>>;
  reason: string;
  debug: unknown;
  /** The bar that an entry belongs to: the one that the strategy names, else the latest. */
  signal_date: string;
  names_bar: boolean;
  signal_price: number;
  /** Of an entry: whole shares, 0 without a usable price. */
  quantity: number;
}
