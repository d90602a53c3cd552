import type { CodedText } from '../shared/coded-texts';
import type { PythonStrategyMeta, StrategyDeployment } from '../shared/python-strategies';

/** Fields as a caller sent them; the receiver validates each. */
export type Unchecked<Fields> = { [Name in keyof Fields]?: unknown };

export type DeployedStrategy = PythonStrategyMeta & { deployment: StrategyDeployment };

/** Those that a strategy has named. Null removes a level. */
export type NamedLevels = Partial<Pick<RunnerPosition, 'stop_loss' | 'take_profit'>>;

/** A strategy's position. Its keys are those that strategies read. */
export interface RunnerPosition {
  side: 'flat' | 'long' | 'short';
  /** Whole shares. */
  quantity: number;
  entry_price: number | null;
  stop_loss: number | null;
  take_profit: number | null;
  /** The date of a bar. */
  entry_date: string | null;
  /** Bars since then. */
  bars_held: number;
  /** The date of the last bar among them. */
  bars_counted_until?: string;
  /** The entry signal whose fill opened this position; null for shares taken over from the user. */
  entry_signal_id?: string | null;
}

/** `barDate` is that of the bar on which the strategy's code has failed. */
export type Problem = CodedText & { barDate?: string };

/** `runtime.json`: what the runner remembers of one deployment. */
export interface RunnerRuntimeState {
  /** The symbol and account of the latest reading, as `toHoldingKey` writes it. */
  heldIn: string | null;
  /** The last bar on which it has decided. */
  lastBarDate: string | null;
  /** Null until the first tick of a deployment. */
  lastTickAt: string | null;
  /** By what keeps the strategy from its work. */
  problems: { broker?: Problem; prices?: Problem; code?: Problem };
}
