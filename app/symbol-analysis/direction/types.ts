/** Which target price is touched first? The model reads the members in this order. */
export interface DirectionQuestion {
  symbol: string;
  generatedAt: string;
  horizonMinutes: number;
  targetPercent: number;
  /** The price at the start of the prediction. */
  referencePrice: number;
  upTargetPrice: number;
  downTargetPrice: number;
}
