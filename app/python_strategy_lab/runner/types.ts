import type { StrategyFeeds } from '../../shared/python-strategy-feeds';
import type { RunOnceReply } from '../../shared/python-strategies';
import type { StrategySignal } from '../../shared/python-strategy-signals';
import type { NamedLevels } from '../types';

/** What a tick reads, and whom it notifies. */
export interface TickSources extends StrategyFeeds {
  onSignal?: (signal: StrategySignal) => void;
}

export type StrategyTickResult = Omit<RunOnceReply, 'success'> & { lastBarDate?: string };

/** What `evaluate` returned, as `helper_lib/strategy_lab/decisions.py` has read it. */
export interface StrategyDecision {
  action: 'enter_long' | 'enter_short' | 'exit' | 'hold';
  levels: NamedLevels;
  reason: string;
  debug: unknown;
  /** The bar that an entry belongs to: the one that the strategy names, else the latest. */
  signal_date: string;
  names_bar: boolean;
  signal_price: number;
  /** Of an entry: whole shares, 0 without a usable price. */
  quantity: number;
}
