/** When the events of a day happen: in one stretch, or in several with nights between them. */
import { addDays } from '../../../app/shared/calendar-dates';
import { etDateOf, etMinutesOfDay, etToInstant } from '../../../app/shared/market-time';
import { isCryptoPair } from '../../../app/shared/symbols';
import {
  nextTradingDay,
  regularCloseOn,
  sessionMinutes,
} from '../../../app/shared/trading-calendar';
import type { DayPlan } from './plan';

export const STRETCH_SECONDS = 20 * 60;

type Times = Pick<DayPlan, 'opening' | 'nights' | 'stretchSeconds'>;

/** Returns the stretch in which an event happens. Seconds count from the day's start, from 1 on. */
export const stretchOf = ({ stretchSeconds }: Times, second: number) =>
  Math.max(0, Math.ceil(second / stretchSeconds) - 1);

export function startOf({ opening, nights }: Times, stretch: number): number {
  let { date } = opening;
  for (const { days } of nights.slice(0, stretch))
    for (let day = 0; day < days; day += 1) date = nextTradingDay(addDays(date, 1));
  return etToInstant(date, nights[stretch - 1]?.until ?? opening.time)!;
}

/** Returns the time of an event. A night takes no seconds. */
export function timeOf(plan: Times, second: number): number {
  const stretch = stretchOf(plan, second);
  return startOf(plan, stretch) + (second - stretch * plan.stretchSeconds) * 1000;
}

/** Returns when the regular session of that day ends. */
export function closeOf(time: number): number {
  const date = etDateOf(time)!;
  return etToInstant(date)! + regularCloseOn(date) * 60_000;
}

/**
 * Returns when a strategy runs at the last of its set times, so many minutes after the day's start. What is to
 * be sold by the close is sold one to five minutes before it, also on a half day.
 */
export function setTimeOf(plan: Times, symbol: string, minute: number): number {
  const time = timeOf(plan, minute * 60);
  const left = sessionMinutes.regularClose - etMinutesOfDay(time)!;
  if (isCryptoPair(symbol) || left < 0) return time;
  return Math.min(time, closeOf(time) - Math.min(5, Math.max(1, left)) * 60_000);
}
