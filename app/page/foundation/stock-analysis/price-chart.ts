import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf } from '../../../shared/market-time';
import { formatCompact } from '../format';

/** The ranges of a symbol's small price chart, in display order. */
export const priceChartRanges = [
  { key: '1D', daysBack: 1, barSize: '5 mins' },
  { key: '5D', daysBack: 5, barSize: '15 mins' },
  { key: '1M', daysBack: 30, barSize: '1 day' },
  { key: '6M', daysBack: 180, barSize: '1 day' },
  /** Since the start of the year. */
  { key: 'YTD', daysBack: 'ytd', barSize: '1 day' },
  { key: '1Y', daysBack: 365, barSize: '1 day' },
  { key: '5Y', daysBack: 1825, barSize: '1 day' },
] as const;

export const priceChartTypes = [
  { key: 'candle', label: 'Candle' },
  { key: 'mountain', label: 'Mountain' },
  { key: 'line', label: 'Line' },
] as const;

/** The bars of the last day, which for a crypto pair begins at midnight in New York. */
export function barsOfLastDay(bars: MarketBar[]): MarketBar[] {
  const lastDay = etDateOf(bars.at(-1)?.date);
  return bars.filter(({ date }) => etDateOf(date) === lastDay);
}

export function formatCompactVolume(value: number): string {
  return formatCompact(value, [
    [1e9, 2, 'B'],
    [1e6, 2, 'M'],
    [1e3, 1, 'K'],
  ]);
}
