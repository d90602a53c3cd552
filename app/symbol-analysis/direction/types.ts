/** Which target is touched first? The members stand as the model reads them. */
export interface DirectionQuestion {
  symbol: string;
  generatedAt: string;
  horizonMinutes: number;
  targetPercent: number;
  /** The price at which the prediction starts. */
  referencePrice: number;
  upTargetPrice: number;
  downTargetPrice: number;
}
