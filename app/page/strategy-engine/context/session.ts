import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf, etMinutesOfDay } from '../../../shared/market-time';
import { regularCloseOn, sessionMinutes } from '../../../shared/trading-calendar';
import type { Instant } from '../../../shared/value-readers';
import { highest, lowest } from '../indicators/indicators';
import { marketMomentOf } from '../market-moment';

const { premarketOpen, regularOpen } = sessionMinutes;

const timeBuckets: [until: number, name: string][] = [
  [premarketOpen, 'after_hours'],
  [regularOpen, 'premarket'],
  [regularOpen + 5, 'opening_5m'],
  [regularOpen + 15, 'opening_15m'],
  [12 * 60, 'morning'],
  [14 * 60, 'midday'],
  [15 * 60, 'afternoon'],
  [Infinity, 'power_hour'],
];

/** Returns null after the close, which may be an early one, and for an invalid time. */
export function minutesUntilClose(time: Instant | null): number | null {
  const date = etDateOf(time);
  const minutes = etMinutesOfDay(time);
  if (date === null || minutes === null) return null;
  const left = regularCloseOn(date) - minutes;
  return left >= 0 ? left : null;
}

export function sessionTimeBucket(time: Instant | null): string {
  const minutes = etMinutesOfDay(time);
  if (minutes === null || !minutesUntilClose(time)) return 'after_hours';
  return timeBuckets.find(([until]) => minutes < until)![1];
}

/** Returns the high and low of each part of the day. */
export function findSessionLevels(bars: MarketBar[], day: string | null) {
  const premarket: MarketBar[] = [];
  const regular: MarketBar[] = [];
  const opening5: MarketBar[] = [];
  const opening15: MarketBar[] = [];
  for (const bar of bars) {
    const moment = marketMomentOf(bar);
    if (moment?.date !== day) continue;
    const minutes = moment.seconds / 60;
    if (minutes >= regularOpen) regular.push(bar);
    else if (minutes >= premarketOpen) premarket.push(bar);
    if (minutes >= regularOpen && minutes < regularOpen + 5) opening5.push(bar);
    if (minutes >= regularOpen && minutes < regularOpen + 15) opening15.push(bar);
  }
  return {
    /** Bars since the open, including after-hours. */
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
