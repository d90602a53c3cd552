/** How many calendar days of history a live strategy gets. */
import { barSizeToSeconds } from '../../shared/bar-sizes';
import type { StrategyDeployment } from '../../shared/python-strategies';
import { positiveOr } from '../numbers';

/** By the longest bars that they suit, in seconds. */
const daysByBar: [barSeconds: number, days: number][] = [
  [59, 3],
  // A day of minutes, also after a long weekend.
  [4 * 60, 5],
  [30 * 60, 30],
  [8 * 3600, 120],
];
const DAILY_LOOKBACK_DAYS = 365;
/** Earlier versions stored it for all intraday bars, which left an hourly average without bars. */
const OLD_DEFAULT_DAYS = 3;

function defaultLookbackDays(barSize: string): number {
  const seconds = barSizeToSeconds(barSize) ?? 60;
  return daysByBar.find(([longest]) => seconds <= longest)?.[1] ?? DAILY_LOOKBACK_DAYS;
}

export function chooseLookback(barSize: string, requested: unknown) {
  const days = positiveOr(requested, null);
  return {
    lookbackDays: days ?? defaultLookbackDays(barSize),
    isLookbackChosen: days !== null,
  };
}

/** Replaces the old default of a stored deployment, unless someone asked for just that. */
export function withCurrentLookback(deployment: StrategyDeployment): StrategyDeployment {
  const { lookbackDays, isLookbackChosen, barSize } = deployment;
  const isKept = isLookbackChosen || lookbackDays !== OLD_DEFAULT_DAYS;
  const days = isKept ? positiveOr(lookbackDays, null) : null;
  return { ...deployment, lookbackDays: days ?? defaultLookbackDays(barSize) };
}
