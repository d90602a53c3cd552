/** Brings figures from before the last stock split to today's shares, which the price counts in. */
import type {
  ResearchFactPick,
  ResearchFactRow,
  ResearchSnapshot,
} from '../../../../shared/research-snapshots';
import { isFigure } from '../../../foundation/format';
import type { FundamentalsAugmentation, ResearchQuote } from '../types';

type Split = NonNullable<FundamentalsAugmentation['lastSplit']>;

/** A larger change within half a day comes from a split. */
const MAX_PRICE_FACTOR = 1.5;

/** Whether the price has changed its scale since the figures were fetched. */
export function isBeforeSplit(
  augmentation: FundamentalsAugmentation | null,
  quote: ResearchQuote | null,
): boolean {
  const [before, now] = [augmentation?.price, quote?.lastPrice];
  return (
    isFigure(before) && isFigure(now) && Math.max(before / now, now / before) >= MAX_PRICE_FACTOR
  );
}

/** Reports filed after the split restate the older periods. */
function adjustFact(pick: ResearchFactPick, split: Split, factor: number): ResearchFactPick {
  const adjust = (row: ResearchFactRow | null) =>
    row && row.filed < split.date ? { ...row, value: row.value * factor } : row;
  return { latest: adjust(pick.latest), previous: adjust(pick.previous) };
}

export function adjustForSplit(
  snapshot: ResearchSnapshot | null,
  augmentation: FundamentalsAugmentation | null,
): ResearchSnapshot | null {
  const split = augmentation?.lastSplit;
  if (!snapshot?.fundamentals || !split) return snapshot;
  const { latestQuarter, balanceSheet } = snapshot.fundamentals;
  const quarter = {
    ...latestQuarter,
    epsDiluted: adjustFact(latestQuarter.epsDiluted, split, 1 / split.ratio),
  };
  const sharesOutstanding = adjustFact(balanceSheet.sharesOutstanding, split, split.ratio);
  return {
    ...snapshot,
    earnings: { ...snapshot.earnings, latestQuarter: quarter },
    fundamentals: {
      ...snapshot.fundamentals,
      latestQuarter: quarter,
      balanceSheet: { ...balanceSheet, sharesOutstanding },
    },
  };
}
