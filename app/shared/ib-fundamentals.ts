type Figure = number | null | undefined;

/** Valuation ratios and analyst opinions. Prices are in dollars a share. */
export interface IbFundamentalsRecord {
  /** False, even with an OK status, when the source had no data. */
  success: boolean;
  error?: string;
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
  /** When the figures were fetched. Only Yahoo reports it, as the split. */
  price?: Figure;
  /** `ratio` is the number of new shares for an old one. */
  lastSplit?: { date: string; ratio: number } | null;
  analystTargetMean?: Figure;
  analystTargetHigh?: Figure;
  analystTargetLow?: Figure;
  analystTargetMedian?: Figure;
  analystRating?: string | null;
  analystRatingScale?: string | null;
  /** From 1, the best, to 5. */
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
}

/** The reply of GET `/api/ai/research-fundamentals/:symbol`. */
export interface IbFundamentalsReply extends IbFundamentalsRecord {
  /** Why a stored copy is returned instead of a fresh one. */
  warning?: string;
  cache: { fromCache: boolean; isStale: boolean };
}

const SUPPLEMENTAL_FIELDS = [
  'forwardPe',
  'trailingPe',
  'pegRatio',
  'priceToBook',
  'priceToSales',
  'dividendYieldPct',
  'beta',
  'marketCap',
  'sharesOutstanding',
  'analystTargetMean',
  'analystTargetHigh',
  'analystTargetLow',
  'analystRating',
  'analystRatingScale',
] as const;

/** Whether the record has any value worth showing or storing. */
export function hasSupplementalFundamentalValues(record: Partial<IbFundamentalsRecord>): boolean {
  return SUPPLEMENTAL_FIELDS.some((field) => (record[field] ?? null) !== null);
}
