import { isDayMissingBetween } from '../../../../shared/historical-bars';
import type { MarketBar } from '../../../../shared/market-bars';
import { etDateOf } from '../../../../shared/market-time';
import { pairDayStart } from '../../../../shared/pair-day';
import { isCryptoPair } from '../../../../shared/symbols';
import { isFigure } from '../../../foundation/format';
import { barsOfLastDay } from '../../../foundation/stock-analysis';
import type { ResearchQuote, TimeframeSeries } from '../types';

const dayOf = (bar: MarketBar) => etDateOf(bar.date) ?? '';

/**
 * Null when the close of the trading day before is unknown. On its first day a stock has none, and
 * counts from its opening price.
 */
function findPreviousClose(
  daily: TimeframeSeries | undefined,
  today: string,
  firstOpen: number,
): number | null {
  if (!daily?.bars?.length) return null;
  // Found by date, not by position: before the open there is no daily bar for today yet.
  const previousDay = daily.bars.findLast((bar) => dayOf(bar) < today);
  const earlier = previousDay ? dayOf(previousDay) : '';
  if (isDayMissingBetween(earlier, today, daily.missingDates)) return null;
  return previousDay?.close ?? firstOpen;
}

/** Derives the quote from the 1D, 5D and 1M series. Returns null without intraday bars. */
export function deriveResearchQuote(
  symbol: string,
  [day, week, month]: TimeframeSeries[],
): ResearchQuote | null {
  // Falls back to the 5D series if the 1D series failed to load.
  const bars = day?.bars?.length ? day.bars : barsOfLastDay(week?.bars ?? []);
  const [first] = bars;
  const last = bars.at(-1);
  if (!first || !last) return null;

  const previousClose = isCryptoPair(symbol)
    ? pairDayStart(bars)
    : findPreviousClose(month, dayOf(last), first.open);
  const change =
    isFigure(last.close) && isFigure(previousClose) ? last.close - previousClose : null;
  return {
    lastPrice: last.close,
    previousClose,
    change,
    changePercent: change !== null && previousClose ? (change / previousClose) * 100 : null,
    volume: barsOfLastDay(bars).reduce((sum, { volume }) => sum + (volume || 0), 0),
    lastUpdate: last.date,
  };
}
