import type { OrderSide, OrderType } from './manual-orders';
import type { DecisionIrSpec } from './strategy-decisions';

/** The symbols on which a strategy runs: the selected one, those of the watchlist, or its own. */
export type RunScope = 'current' | 'watchlist' | 'symbols';

export type StrategyExecutionMode = 'alert' | 'manual' | 'live';

export type StrategyPriceReference = 'market' | 'fixed_price' | 'percent_from_entry';

export interface StrategyParameter {
  key: string;
  label?: string;
  description?: string;
  unit?: string;
  value: unknown;
}

export interface StrategyExitRule {
  enabled?: boolean;
  summary?: string;
  /** The strategy's code closes the position at this exit, although the rule isn't enabled. */
  isManagedByCode?: boolean;
  priceReference?: StrategyPriceReference;
  percentOffset?: number;
  fixedPrice?: number;
}

export interface StrategyEntryRule extends StrategyExitRule {
  side?: OrderSide | 'close';
  orderType?: OrderType;
  quantityMode?: 'fixed_shares' | 'position_size';
  /** Shares, or the position's cash with `position_size`. */
  quantity?: number;
}

export interface ClientStrategyDefinition {
  thesis?: string;
  executionMode?: StrategyExecutionMode;
  /** Cash for one position. */
  initialCash?: number;
  parameters?: StrategyParameter[];
  trigger?: {
    summary?: string;
    expression?: string;
    /** The bar size on which the strategy is evaluated. */
    evaluationTime?: string;
  };
  entry?: StrategyEntryRule;
  takeProfit?: StrategyExitRule | null;
  stopLoss?: StrategyExitRule | null;
  holdingPeriod?: {
    mode?: string;
    description?: string;
    exitTimeEt?: string;
    maxDurationMinutes?: number;
    allowOvernight?: boolean;
  };
  notes?: string[];
}

export interface StrategyInfographic {
  provider: 'codex';
  imageUrl: string;
  publicPath: string;
  imagePath: string;
  filename: string;
  generatedAt: string;
}

/** A trading rule that the page evaluates on live bars. Only the id is guaranteed. */
export interface ClientStrategyDocument {
  id: string;
  name?: string;
  summary?: string;
  explanation?: string;
  plainLanguageExplanation?: string;
  /** The prompt that it was generated from. */
  prompt?: string;
  /** Only `active` strategies are evaluated. */
  status?: 'draft' | 'active' | 'paused';
  symbols?: string[];
  runScope?: RunScope;
  /** Additional symbols whose bars the strategy reads. */
  contextSymbols?: string[];
  horizon?: string;
  archetype?: string;
  /** Where the logic is stored: `irSpec`, nowhere yet, or `code` (the default). */
  source?: 'ir' | 'document' | 'code';
  irSpec?: DecisionIrSpec;
  code?: string;
  definition?: ClientStrategyDefinition;
  review?: {
    overview?: string;
    trigger?: string;
    entry?: string;
    exit?: string;
    risk?: string;
    notes?: string[];
  };
  infographic?: StrategyInfographic | null;
  /** ISO 8601. */
  createdAt?: string;
  updatedAt?: string;
  version?: number;
}

export interface ClientStrategyListReply {
  success: true;
  strategies: ClientStrategyDocument[];
}

export interface ClientStrategyReply {
  success: true;
  strategy: ClientStrategyDocument;
}

export interface ClientStrategyDeleteReply {
  success: true;
  deletedInfographic: boolean;
}

export interface ClientStrategySyncReply extends ClientStrategyListReply {
  stats: { added: number; updated: number; unchanged: number };
}

export interface StrategyInfographicReply extends ClientStrategyReply {
  provider: 'codex';
  strategyId: string;
  strategyName: string;
  imageUrl: string;
  imagePath: string;
  filename: string;
  infographic: StrategyInfographic;
  message: string;
}
