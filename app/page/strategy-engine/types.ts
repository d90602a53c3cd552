import type { StrategyContext } from '../../shared/strategy-context';
import type { StrategySdk } from './sdk';

/** A moment at which a strategy runs. Its other fields are the strategy's own. */
export interface StrategyTrigger {
  key: string;
  /** H:MM or H:MM:SS, Eastern Time. */
  at: string;
  windowSeconds?: number;
  [field: string]: unknown;
}

/** Times at which a strategy runs, and phases during which it runs on every new bar as well. */
export interface StrategyScheduleSpec {
  triggers?: StrategyTrigger[];
  /** 30 when absent. */
  defaultWindowSeconds?: number;
  /** Only told: times are always Eastern Time. */
  timezone?: string;
  /** Where the strategy's state names its phase; `phase` when absent. */
  phaseStateKey?: string;
  activePhases?: string[];
}

/** On each new bar, each change of the newest bar, each price, or when the schedule says so. */
export type EvaluationCadence = 'bar_close' | 'bar_update' | 'tick' | 'scheduled';

export interface StrategyModuleMetadata {
  name?: string;
  description?: string;
  version?: unknown;
  /** The bar series that it reads. */
  requiredBarSizes?: string[];
  /** On whose bars it is evaluated, when its document names no bar size. */
  primaryBarSize?: string;
  /** `bar_close` when absent. */
  evaluationCadence?: EvaluationCadence;
  /** Before each run the values of the moment are written into them. */
  parameters?: { key: string; value: unknown }[] | Record<string, unknown>;
  schedule?: StrategyScheduleSpec;
}

/** A strategy ready to run. */
export interface StrategyModule {
  /** Answers whatever the strategy's author wrote. */
  evaluate: (context: StrategyContext, sdk: StrategySdk) => unknown;
  metadata?: StrategyModuleMetadata;
}
