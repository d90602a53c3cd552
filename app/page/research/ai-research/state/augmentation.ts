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

/** Ratings from before the last split may still have the targets of the old shares. */
function hideOldTargets(figures: FundamentalsAugmentation): FundamentalsAugmentation {
  const splitDate = figures.lastSplit?.date ?? '';
  const recentRatings = (figures.recentRatings ?? []).map((rating) =>
    (rating.date ?? '') < splitDate
      ? { ...rating, currentPriceTarget: null, priorPriceTarget: null }
      : rating,
  );
  return { ...figures, recentRatings };
}

/** Splits a fundamentals reply into figures and a warning. */
export function readAugmentation({ success, error, warning, ...figures }: IbFundamentalsReply): {
  augmentation: FundamentalsAugmentation | null;
  augmentationWarning: string | null;
} {
  if (!success) {
    return { augmentation: null, augmentationWarning: error || 'IB fundamentals unavailable.' };
  }
  const hasValues = hasSupplementalFundamentalValues(figures);
  const storedWarning =
    warning && `Valuation figures of ${formatFilingDate(figures.fetchedAt)}: ${warning}`;
  const note = figures.notes?.find((text) => !routineNotes.some((routine) => routine.test(text)));
  return {
    augmentation: hasValues ? hideOldTargets(figures) : null,
    augmentationWarning:
      storedWarning || note || (hasValues ? null : 'Supplemental valuation data unavailable.'),
  };
}
