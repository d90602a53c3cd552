import { barSizeToSeconds } from './bar-sizes';
import type { MarketBar } from './market-bars';
import { etDateOf, etMinutesOfDay, etToInstant } from './market-time';
import { isCryptoPair } from './symbols';
import { regularCloseOn } from './trading-calendar';

const DAY_SECONDS = 86_400;
/**
 * A split changes the previous close by more than this factor. A smaller change is mostly a cash
 * dividend, after which the bars are never rescaled: strategies would wait all day.
 */
const SPLIT_FROM = 1.1;

const distance = (first: number, second: number) => Math.abs(Math.log(first / second));

/**
 * Whether the days before the newest minute's are still on the scale from before a split. The
 * source may rescale its bars hours after its quotes; a strategy would see the price collapse in
 * between.
 */
export function isOnOldScale(
  { symbol, barSize }: { symbol: string; barSize: string },
  bars: readonly MarketBar[],
  newestMinute: MarketBar | undefined,
): boolean {
  const isLonger = (barSizeToSeconds(barSize) ?? Infinity) > DAY_SECONDS;
  if (!newestMinute?.prevClose || isLonger || isCryptoPair(symbol)) return false;
  // Compares texts, which is faster than dates: this runs for each series every few seconds.
  const today = new Date(etToInstant(etDateOf(newestMinute.date)!)!).toISOString();
  if (!bars[0] || bars[0].date >= today) return false;
  const lastClose = bars.findLast(
    ({ date }) => date < today && etMinutesOfDay(date)! < regularCloseOn(etDateOf(date)!),
  )?.close;
  if (!lastClose) return false;
  const { prevClose, close } = newestMinute;
  return (
    distance(prevClose, lastClose) > Math.log(SPLIT_FROM) &&
    // Otherwise it is the quote's previous close that is wrong.
    distance(close, prevClose) < distance(close, lastClose)
  );
}
