import type { MarketBar } from '../../../shared/market-bars';
import { etMinutesOfDay } from '../../../shared/market-time';
import type { Instant } from '../../../shared/value-readers';
import { highest, lowest } from '../indicators/indicators';
import { marketMomentOf } from '../market-moment';

/** Minutes after midnight, Eastern Time. */
const PREMARKET_START = 4 * 60;
export const REGULAR_START = 9 * 60 + 30;
export const REGULAR_END = 16 * 60;
const DAY_END = 24 * 60;

/** The first hour stands out; all that follows, the night too, is `intraday`. */
export function sessionPhase(time: Instant | null): 'premarket' | 'open' | 'intraday' {
  const minutes = etMinutesOfDay(time);
  if (minutes === null || minutes < PREMARKET_START || minutes >= REGULAR_START + 60) {
    return 'intraday';
  }
  return minutes < REGULAR_START ? 'premarket' : 'open';
}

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
  const minutes = etMinutesOfDay(time) ?? DAY_END;
  return timeBuckets.find(([until]) => minutes < until)?.[1] ?? 'after_hours';
}

/** The highest and lowest prices of each part of one day. */
export function findSessionLevels(dayBars: MarketBar[]) {
  const between = (from: number, to: number) => {
    const bars = dayBars.filter((bar) => {
      const seconds = marketMomentOf(bar)?.seconds ?? -1;
      return seconds >= from * 60 && seconds < to * 60;
    });
    return { bars, high: highest(bars, 'high'), low: lowest(bars, 'low') };
  };
  const premarket = between(PREMARKET_START, REGULAR_START);
  const regular = between(REGULAR_START, DAY_END);
  const opening5 = between(REGULAR_START, REGULAR_START + 5);
  const opening15 = between(REGULAR_START, REGULAR_START + 15);
  return {
    /** Those from the opening on. */
    regularBars: regular.bars,
    levels: {
      premarketHigh: premarket.high,
      premarketLow: premarket.low,
      sessionHigh: regular.high,
      sessionLow: regular.low,
      openingRange5High: opening5.high,
      openingRange5Low: opening5.low,
      openingRange15High: opening15.high,
      openingRange15Low: opening15.low,
    },
  };
}
