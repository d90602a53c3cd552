import type { MarketBar } from '../../../shared/market-bars';
import { etMinutesOfDay } from '../../../shared/market-time';
import type { Instant } from '../../../shared/value-readers';
import { highest, lowest } from '../indicators/indicators';
import { marketMomentOf } from '../market-moment';

/** Minutes after midnight, Eastern Time. */
const PREMARKET_START = 4 * 60;
export const REGULAR_START = 9 * 60 + 30;
export const REGULAR_END = 16 * 60;

const timeBuckets: [until: number, name: string][] = [
  [PREMARKET_START, 'after_hours'],
  [REGULAR_START, 'premarket'],
  [REGULAR_START + 5, 'opening_5m'],
  [REGULAR_START + 15, 'opening_15m'],
  [12 * 60, 'morning'],
  [14 * 60, 'midday'],
  [15 * 60, 'afternoon'],
  [REGULAR_END, 'power_hour'],
];

export function sessionTimeBucket(time: Instant | null): string {
  const minutes = etMinutesOfDay(time) ?? Infinity;
  return timeBuckets.find(([until]) => minutes < until)?.[1] ?? 'after_hours';
}

/** The highest and lowest prices of each part of the day. */
export function findSessionLevels(bars: MarketBar[], day: string | null) {
  const premarket: MarketBar[] = [];
  const regular: MarketBar[] = [];
  const opening5: MarketBar[] = [];
  const opening15: MarketBar[] = [];
  for (const bar of bars) {
    const moment = marketMomentOf(bar);
    if (moment?.date !== day) continue;
    const minutes = moment.seconds / 60;
    if (minutes >= REGULAR_START) regular.push(bar);
    else if (minutes >= PREMARKET_START) premarket.push(bar);
    if (minutes >= REGULAR_START && minutes < REGULAR_START + 5) opening5.push(bar);
    if (minutes >= REGULAR_START && minutes < REGULAR_START + 15) opening15.push(bar);
  }
  return {
    /** Those from the opening on. */
    regularBars: regular,
    levels: {
      premarketHigh: highest(premarket, 'high'),
      premarketLow: lowest(premarket, 'low'),
      sessionHigh: highest(regular, 'high'),
      sessionLow: lowest(regular, 'low'),
      openingRange5High: highest(opening5, 'high'),
      openingRange5Low: lowest(opening5, 'low'),
      openingRange15High: highest(opening15, 'high'),
      openingRange15Low: lowest(opening15, 'low'),
    },
  };
}
