/*
 * Narrows scanned rows by the user's filters and summarizes them for display. The functions are
 * pure: they take rows and filters and return new values, which lets the view memoize them.
 * Missing figures are left out of the summary, whereas the score filter treats them as 0.
 */
import {
  isBearishSignal,
  isBullishSignal,
  isScannerAlert,
  type ScannerRow,
} from '../../../shared/scanner';
import { isFigure, type Figure } from '../../foundation/format';
import type { RefineFilters } from './types';

const HIGH_OPPORTUNITY_SCORE = 60;
/**
 * The limit is inclusive. The summary negates the RSI so that the search for the highest value
 * finds the lowest RSI: -22 beats -30.
 */
const MAX_OVERSOLD_HIGHLIGHT_RSI = 35;

/**
 * Serves as the starting point for counting active filters, so every filter field needs its
 * default here.
 */
export const noFilters: RefineFilters = {
  signal: 'ALL',
  sector: 'ALL',
  minScore: 0,
  alertsOnly: false,
};

/**
 * A row must pass all four tests. A row without a score counts as 0, so it stays until the minimum
 * is raised.
 */
export function refineRows<Row extends ScannerRow>(rows: Row[], filters: RefineFilters): Row[] {
  const { signal, sector, minScore, alertsOnly } = filters;
  return rows.filter(
    (row) =>
      (signal === 'ALL' || (signal === 'BULLISH' ? isBullishSignal(row) : isBearishSignal(row))) &&
      (sector === 'ALL' || sector === row.sector) &&
      (row.opportunityScore || 0) >= minScore &&
      (!alertsOnly || isScannerAlert(row)),
  );
}

export const countActiveFilters = (filters: RefineFilters): number =>
  (Object.keys(noFilters) as (keyof RefineFilters)[]).filter(
    (key) => filters[key] !== noFilters[key],
  ).length;

/**
 * Rows without a sector or marked N/A add no choice.
 */
export const listSectors = (rows: ScannerRow[]): string[] =>
  [...new Set(rows.map(({ sector }) => sector))]
    .filter((sector) => sector && sector !== 'N/A')
    .sort();

/** Skips rows without the figure; on a tie the earlier row wins. */
function findHighest(
  rows: ScannerRow[],
  read: (row: ScannerRow) => Figure,
): ScannerRow | undefined {
  // Filtering first makes a copy, so sorting leaves the caller's rows in order, and it justifies
  // the non-null assertions. Without any figure the result is undefined.
  return rows.filter((row) => isFigure(read(row))).sort((a, b) => read(b)! - read(a)!)[0];
}

/** Counts and highlights of all rows, regardless of the filters. */
export function summarizeRows(rows: ScannerRow[]) {
  // Scores of 80, null and 60 average to 70. The length check matters because reduce without a
  // start value throws on an empty array.
  const scores = rows.map((row) => row.opportunityScore).filter(isFigure);
  return {
    bullish: rows.filter(isBullishSignal).length,
    bearish: rows.filter(isBearishSignal).length,
    highOpportunity: scores.filter((score) => score >= HIGH_OPPORTUNITY_SCORE).length,
    meanScore:
      scores.length > 0 ? scores.reduce((sum, score) => sum + score) / scores.length : null,
    topScore: findHighest(
      rows.filter((row) => !isBearishSignal(row)),
      (row) => row.opportunityScore,
    ),
    topMover: findHighest(rows, ({ changePercent }) => changePercent && Math.abs(changePercent)),
    topVolume: findHighest(rows, (row) => row.volumeRatio),
    oversold: findHighest(rows, ({ indicators: { rsi } }) =>
      isFigure(rsi) && rsi <= MAX_OVERSOLD_HIGHLIGHT_RSI ? -rsi : null,
    ),
  };
}

export type RowSummary = ReturnType<typeof summarizeRows>;
