import type { BrokerPosition, DailyTradesSnapshot } from '../../shared/broker-records';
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
  positions: Pick<BrokerPosition, 'symbol' | 'position'>[];
  trades: BrokerTrades;
}

/** What a tick reads, and whom it notifies. */
export interface TickSources {
  /** Oldest first. */
  getBars: (request: StrategyFeedRequest) => Promise<MarketBar[]>;
  /** Rejects when the broker can't be read. Without it the position is modelled. */
  getAccount?: () => Promise<BrokerAccount>;
  onSignal?: (signal: StrategySignal) => void;
}

export type StrategyTickResult = Omit<RunOnceReply, 'success'> & { lastBarDate?: string };

/** The `position` argument of a strategy. */
export interface PositionSnapshot extends Omit<RunnerPosition, 'entry_signal_id'> {
  entry_index: number | null;
  bars_held: number;
}

/** The fill of a modelled position's stop or target. */
export interface BracketExit {
  price: number;
  reason: string;
  barDate: string;
}

/** What `evaluate` returned; `contract.md` lists the fields. The user's code wrote every value. */
export type StrategyDecision = Record<string, unknown>;
