type Figure = number | null | undefined;

/** The reply of GET `/api/ai/research-fundamentals/:symbol`. Prices are in dollars a share. */
export interface IbFundamentalsReply {
  /** False also in an answer, when the source had nothing. */
  success: boolean;
  error?: string;
  warning?: string;
  notes?: string[];
  source?: string;
  fetchedAt?: string;
  forwardPe?: Figure;
  trailingPe?: Figure;
  pegRatio?: Figure;
  priceToBook?: Figure;
  priceToSales?: Figure;
  dividendYieldPct?: Figure;
  beta?: Figure;
  marketCap?: Figure;
  sharesOutstanding?: Figure;
  analystTargetMean?: Figure;
  analystTargetHigh?: Figure;
  analystTargetLow?: Figure;
  analystTargetMedian?: Figure;
  analystRating?: string | null;
  analystRatingScale?: string | null;
  /** Out of 5. */
  recommendationMean?: Figure;
  numberOfAnalystOpinions?: Figure;
  ratingBreakdown?: {
    strongBuy?: Figure;
    buy?: Figure;
    hold?: Figure;
    sell?: Figure;
    strongSell?: Figure;
  } | null;
  recentRatings?: {
    date?: string | null;
    firm?: string | null;
    action?: string | null;
    toGrade?: string | null;
    fromGrade?: string | null;
    currentPriceTarget?: Figure;
    priorPriceTarget?: Figure;
  }[];
  cache: { fromCache: boolean; isStale: boolean };
}
