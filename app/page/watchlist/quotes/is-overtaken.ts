import type { QuoteUpdate } from '../types';

type Update = Pick<QuoteUpdate, 'isoDate' | 'realtimeSource'> & { provider: string | null };

export const describeUpdate = ({ isoDate, realtimeSource, marketData }: QuoteUpdate): Update => ({
  isoDate,
  realtimeSource,
  provider: marketData.provider,
});

/**
 * Whether a price is older than the known one. A live bar is only compared with a tick of its own
 * provider: its time is estimated, and clocks differ.
 */
export function isOvertaken(update: Update, known: Update): boolean {
  const isAfterTick = known.realtimeSource === 'tick' && known.provider === update.provider;
  const isComparable =
    update.realtimeSource === 'snapshot' || (update.realtimeSource === 'bar' && isAfterTick);
  return isComparable && Date.parse(update.isoDate) < Date.parse(known.isoDate);
}
