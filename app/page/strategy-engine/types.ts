import type { ClientStrategyDocument } from '../../shared/client-strategies';
import type { StrategyContext } from '../../shared/strategy-context';
import type { EvaluationCadence } from '../../shared/strategy-evaluations';
import type { StrategySdk } from './sdk';

/** A time at which a strategy runs. Other fields are defined by the strategy. */
export interface StrategyTrigger {
  key: string;
  /** H:MM or H:MM:SS, Eastern Time. */
  at: string;
  windowSeconds?: number;
  [field: string]: unknown;
}

/** Times at which a strategy runs, and phases in which it also runs on every new bar. */
export interface StrategyScheduleSpec {
  triggers?: StrategyTrigger[];
  /** Defaults to 30. */
  defaultWindowSeconds?: number;
  /** For display only: times are always Eastern Time. */
  timezone?: string;
  /** Field of the strategy's state with the current phase. Defaults to `phase`. */
  phaseStateKey?: string;
  activePhases?: string[];
}

export interface StrategyModuleMetadata {
  name?: string;
  description?: string;
  version?: unknown;
  /** Bar sizes that the strategy reads. */
  requiredBarSizes?: string[];
  /** Bar size of the evaluations, if the document has none. */
  primaryBarSize?: string;
  /** Defaults to `bar_close`. */
  evaluationCadence?: EvaluationCadence;
  /** Current values are written into them before each run. */
  parameters?: { key: string; value: unknown }[] | Record<string, unknown>;
  schedule?: StrategyScheduleSpec;
}

/** A compiled strategy. */
export interface StrategyModule {
  /** May return anything, since the strategy's author wrote it. */
  evaluate: (context: StrategyContext, sdk: StrategySdk) => unknown;
  /** Returns the state with which to go on after a split: `factor` is 2 for two shares in place of one. */
  onSplit?: (state: Record<string, unknown>, factor: number) => unknown;
  metadata?: StrategyModuleMetadata;
  /** Set once the code has called a function that does nothing here, such as `alert`. */
  mistake?: string;
}

/** A strategy, and the symbols on which it runs. */
export interface StrategyPlan {
  strategy: ClientStrategyDocument;
  symbols: readonly string[];
  /** Those where it only looks after the shares that it has bought before. */
  exitsOnly: readonly string[];
  /** It opens no positions until the user lets it use real money. */
  awaitsConsent: boolean;
}
