/** How many calendar days of history a live strategy gets. */
import { barSizeToSeconds } from '../../shared/bar-sizes';

/** By the longest bars that they suit, in seconds. */
const daysByBar: [barSeconds: number, days: number][] = [
  [59, 3],
  // A day of minutes, also after a long weekend.
  [4 * 60, 5],
  [30 * 60, 30],
  [8 * 3600, 120],
];
const DAILY_LOOKBACK_DAYS = 365;

export function defaultLookbackDays(barSize: string): number {
  const seconds = barSizeToSeconds(barSize) ?? 60;
  return daysByBar.find(([longest]) => seconds <= longest)?.[1] ?? DAILY_LOOKBACK_DAYS;
}

/** Returns the bars that a deployment reads, with a history that suits them unless it asks for another one. */
export const chooseBars = (barSize: string, lookbackDays: number | null = null) => ({
  barSize,
  lookbackDays: lookbackDays ?? defaultLookbackDays(barSize),
  isLookbackChosen: lookbackDays !== null,
});
