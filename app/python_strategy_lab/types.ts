import type { CodedText } from '../shared/coded-texts';
import type { PythonStrategyMeta, StrategyDeployment } from '../shared/python-strategies';
import type { RunnerPosition } from '../strategy-shares';

/** Fields as a caller sent them; the receiver validates each. */
export type Unchecked<Fields> = { [Name in keyof Fields]?: unknown };

export type DeployedStrategy = PythonStrategyMeta & { deployment: StrategyDeployment };

/** Those that a strategy has named. Null removes a level. */
export type NamedLevels = Partial<Pick<RunnerPosition, 'stop_loss' | 'take_profit'>>;

/** `barDate` is that of the bar on which the strategy's code has failed. */
export type Problem = CodedText & { barDate?: string };

/** How far a deployment has come in one account. */
export interface Progress {
  /** The last bar on which it has decided. Null until the first decision. */
  lastBarDate: string | null;
  /** When the cadence's wait has begun. */
  lastTickAt: string | null;
}

/** `runtime.json`: what the runner remembers of one deployment. */
export interface RunnerRuntimeState extends Progress {
  /**
   * The symbol and account in which it works, as `toHoldingKey` writes it. Null until the first reading of a
   * broker.
   */
  heldIn: string | null;
  /** By their keys, the other accounts in which it had something to close. */
  others?: Record<string, Progress>;
  /** By what keeps the strategy from its work. */
  problems: { broker?: Problem; prices?: Problem; code?: Problem };
}
