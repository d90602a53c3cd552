import { clamp } from '../../../../shared/clamp';
import { isBearishSignal, isBullishSignal } from '../../../../shared/scanner';
import { readList, readRecord, toAmountOrNull } from '../../../../shared/value-readers';
import type { MarketRow } from '../types';

export const textOr = (value: unknown, fallback: string): string =>
  (typeof value === 'string' && value.trim()) || fallback;

const numberOr = (value: unknown, fallback: number) => toAmountOrNull(value) ?? fallback;

/** Keeps the scanner's order, and drops rows without a symbol. */
export function normalizeRows(rows: unknown): MarketRow[] {
  return readList(rows).flatMap((value) => {
    const row = readRecord(value);
    const symbol = textOr(row.symbol, '').toUpperCase();
    if (!symbol) return [];
    const indicators = readRecord(row.indicators);
    return {
      symbol,
      name: textOr(row.name, symbol),
      sector: textOr(row.sector, 'Unknown'),
      industry: textOr(row.industry, 'Unknown'),
      price: numberOr(row.price, 0),
      changePercent: numberOr(row.changePercent, 0),
      volumeRatio: numberOr(row.volumeRatio, 1),
      dayHigh: toAmountOrNull(row.dayHigh),
      fiftyTwoWeekHigh: numberOr(row.fiftyTwoWeekHigh, 0),
      distanceFromHigh: numberOr(row.distanceFromHigh, 0),
      opportunityScore: clamp(numberOr(row.opportunityScore, 0), 0, 100),
      signal: textOr(row.signal, 'NEUTRAL'),
      rsi: clamp(numberOr(indicators.rsi, 50), 0, 100),
      momentum: numberOr(indicators.momentum, 0),
      ema21: toAmountOrNull(indicators.ema21),
      percentB: numberOr(readRecord(indicators.bollinger).percentB, 0.5),
      timestamp: textOr(row.timestamp, '') || null,
    };
  });
}

/** From this ratio to the average, a stock's volume counts as heavy. */
export const HEAVY_VOLUME_RATIO = 1.5;

/** From this score, a row may be called strong. */
export const STRONG_SCORE = 60;

/** A stock that has lost more today is being sold off. */
const SELL_OFF_PERCENT = -2;

/**
 * Whether the row has a buy signal that still applies: signals lag behind the first day of a
 * sell-off.
 */
export const isBuy = (row: MarketRow): boolean =>
  isBullishSignal(row) && row.changePercent > SELL_OFF_PERCENT;

/** Whether the row may be presented as an opportunity to buy. */
export const favoursBuyer = (row: MarketRow): boolean =>
  isBuy(row) || (row.opportunityScore >= STRONG_SCORE && !isBearishSignal(row));

/** Without the day's high, a price within half a percent counts. */
export const hasNewYearHigh = ({ dayHigh, fiftyTwoWeekHigh, distanceFromHigh }: MarketRow) =>
  dayHigh === null ? distanceFromHigh >= -0.5 : dayHigh >= fiftyTwoWeekHigh;

type Rank = (row: MarketRow) => number;

/** Returns a copy sorted in descending order. Ties keep the scanner's order. */
export function rankBy(rows: MarketRow[], rank: Rank, tieBreak: Rank = () => 0): MarketRow[] {
  return rows.toSorted((a, b) => rank(b) - rank(a) || tieBreak(b) - tieBreak(a));
}
