/** A strategy defined by a list of conditions instead of code. */
export interface DecisionIrSpec {
  lane?: string;
  horizon?: string;
  thesis?: string;
  version?: unknown;
  requiredBarSizes: string[];
  parameters?: { key: string; value: unknown }[];
  /** An empty list never matches. */
  conditions: IrCondition[];
  /** `all` when absent. */
  conditionLogic?: 'all' | 'any';
  entry?: {
    direction?: 'long' | 'short';
    /** With `signal`, a match is a directional signal, otherwise an alert. */
    mode?: string;
  };
  alert?: { title?: string; summary?: string };
}

export interface IrCondition {
  id?: string;
  label?: string;
  left: IrOperand;
  operator: 'gt' | 'gte' | 'lt' | 'lte' | 'eq' | 'crosses_above' | 'crosses_below';
  right: IrOperand;
}

export type BarField = 'open' | 'high' | 'low' | 'close' | 'volume';

export type IrOperand =
  | { type: 'constant'; value: unknown }
  | { type: 'param'; key: string }
  | {
      type: 'context';
      key: 'currentPrice' | 'lastPrice' | 'previousClose' | 'vwap' | 'volume' | 'changePercent';
    }
  | {
      type: 'price';
      timeframe?: string;
      /** The number of bars back from the latest one. */
      offset?: number;
      field: BarField;
    }
  | {
      type: 'indicator';
      name: 'sma' | 'ema' | 'rsi' | 'atr' | 'highest' | 'lowest' | 'roc' | 'avgVolume';
      period?: number;
      field?: BarField;
      timeframe?: string;
    };
