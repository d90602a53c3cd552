import type {
  ClosedTradeEntry,
  PythonStrategyMeta,
  StrategyDeployment,
} from '../shared/python-strategies';
import type { FilledShares } from '../shared/python-strategy-signals';

/** Fields as a caller sent them; the receiver validates each. */
export type Unchecked<Fields> = { [Name in keyof Fields]?: unknown };

export type DeployedStrategy = PythonStrategyMeta & { deployment: StrategyDeployment };

/** The position that the runner tracks. Its keys are those that strategies read. */
export interface RunnerPosition {
  side: 'flat' | 'long' | 'short';
  quantity: number;
  entry_price: number | null;
  stop_loss: number | null;
  take_profit: number | null;
  entry_date: string | null;
  /** The entry signal whose fill opened this position. */
  entry_signal_id?: string | null;
}

/** What a strategy holds in one symbol of one account. */
export interface StrategyHolding {
  position: RunnerPosition;
  /** What the account holds in the symbol beside the position. */
  ignoredBrokerPosition: number | null;
  /** The day's fills in the symbol that this state accounts for. */
  countedFills: FilledShares;
}

/** `runtime.json`: what the runner remembers of one deployment. */
export interface RunnerRuntimeState extends StrategyHolding {
  /** Where the position is held, as `toHoldingKey` writes it; null before the first reading. */
  heldIn: string | null;
  /** Positions that wait until the user returns to their account, by `toHoldingKey`. */
  heldElsewhere: Record<string, StrategyHolding>;
  /** When a stop or target last closed the position. */
  levelFilledAt: string | null;
  lastBarDate: string | null;
  lastTickAt: string | null;
  /** Why the latest evaluation failed or didn't take place; null once one succeeds. */
  problem: string | null;
}

/** `performance.json`: the realized P&L of the current deployment. */
export interface StrategyPerformance {
  trades: number;
  wins: number;
  losses: number;
  totalPnl: number;
  grossWin: number;
  /** Negative. */
  grossLoss: number;
  peakEquity: number;
  maxDrawdown: number;
  firstTradeAt: string | null;
  lastTradeAt: string | null;
  /** Oldest first. */
  recent: ClosedTradeEntry[];
  recordedBrokerFillKeys: string[];
}

/** A round trip to record. One without both prices and a quantity is skipped. */
export interface ClosedTrade extends Pick<ClosedTradeEntry, 'reason' | 'entryDate' | 'exitDate'> {
  side: RunnerPosition['side'];
  entryPrice: number | null;
  exitPrice: number | null;
  quantity: number | null;
  signalId?: string;
}
