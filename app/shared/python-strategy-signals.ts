export type StrategySignalStatus = 'pending' | 'approved' | 'dismissed' | 'expired' | 'superseded';

/** A suggestion of a deployed Python strategy that waits for the user. Times are ISO 8601 UTC. */
export interface StrategySignal {
  id: string;
  status: StrategySignalStatus;
  createdAt: string;
  expiresAt: string;
  strategyId: string | null;
  strategyName: string | null;
  symbol: string | null;
  barSize: string | null;
  /** `enter_long`, `enter_short` or `exit`. */
  action: string | null;
  side: 'buy' | 'sell' | null;
  price: number | null;
  quantity: number | null;
  stopLoss: number | null;
  takeProfit: number | null;
  /** Date of the bar that raised it. */
  barDate: string | null;
  reason: string | null;
  kind: 'entry' | 'exit';
  expiredAt?: string;
  acknowledgedAt?: string;
}
