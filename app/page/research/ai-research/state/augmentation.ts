import {
  hasSupplementalFundamentalValues,
  type IbFundamentalsReply,
} from '../../../../shared/ib-fundamentals';
import { formatFilingDate } from '../parts/formatters';
import type { FundamentalsAugmentation } from '../types';

/** Routine notes that aren't shown as a warning: most accounts get no reports from IB. */
const routineNotes = [
  /empty\s+(?:ib\s+fundamental|reportsnapshot|reportratios)\s+response/i,
  /ib fundamentals were unavailable; valuation fields loaded from yfinance/i,
];

function toAugmentation(reply: IbFundamentalsReply): FundamentalsAugmentation {
  return {
    source: reply.source ?? '',
    fetchedAt: reply.fetchedAt ?? '',
    forwardPe: reply.forwardPe ?? null,
    trailingPe: reply.trailingPe ?? null,
    pegRatio: reply.pegRatio ?? null,
    priceToBook: reply.priceToBook ?? null,
    priceToSales: reply.priceToSales ?? null,
    dividendYieldPct: reply.dividendYieldPct ?? null,
    beta: reply.beta ?? null,
    marketCap: reply.marketCap ?? null,
    sharesOutstanding: reply.sharesOutstanding ?? null,
    price: reply.price ?? null,
    lastSplit: reply.lastSplit ?? null,
    analystTargetMean: reply.analystTargetMean ?? null,
    analystTargetMedian: reply.analystTargetMedian ?? null,
    analystTargetLow: reply.analystTargetLow ?? null,
    analystTargetHigh: reply.analystTargetHigh ?? null,
    analystRating: reply.analystRating ?? null,
    analystRatingScale: reply.analystRatingScale ?? null,
    recommendationMean: reply.recommendationMean ?? null,
    numberOfAnalystOpinions: reply.numberOfAnalystOpinions ?? null,
    ratingBreakdown: reply.ratingBreakdown ?? null,
    recentRatings: (reply.recentRatings ?? []).map((rating) =>
      (rating.date ?? '') < (reply.lastSplit?.date ?? '')
        ? // Its targets may still be those of the old shares.
          { ...rating, currentPriceTarget: null, priorPriceTarget: null }
        : rating,
    ),
    notes: reply.notes ?? [],
  };
}

/** Splits a fundamentals reply into figures and a warning. */
export function readAugmentation(reply: IbFundamentalsReply): {
  augmentation: FundamentalsAugmentation | null;
  augmentationWarning: string | null;
} {
  if (!reply.success) {
    return {
      augmentation: null,
      augmentationWarning: reply.error || 'IB fundamentals unavailable.',
    };
  }
  const hasValues = hasSupplementalFundamentalValues(reply);
  const storedWarning =
    reply.warning && `Valuation figures of ${formatFilingDate(reply.fetchedAt)}: ${reply.warning}`;
  const note = reply.notes?.find((text) => !routineNotes.some((routine) => routine.test(text)));
  return {
    augmentation: hasValues ? toAugmentation(reply) : null,
    augmentationWarning:
      storedWarning || note || (hasValues ? null : 'Supplemental valuation data unavailable.'),
  };
}
