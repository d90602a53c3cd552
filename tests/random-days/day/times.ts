/** When the events of a day happen: in one stretch, or in several with nights between them. */
import { addDays } from '../../../app/shared/calendar-dates';
import { etDateOf, etToInstant } from '../../../app/shared/market-time';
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

/** A strategy acts so long before an early close at the latest. */
const LAST_MINUTES = 5;

/** Returns when a strategy runs at the last of its set times, so many minutes after the day's start. */
export function setTimeOf(plan: Times, symbol: string, minute: number): number {
  const time = timeOf(plan, minute * 60);
  const date = etDateOf(time)!;
  const close = regularCloseOn(date);
  if (isCryptoPair(symbol) || close === sessionMinutes.regularClose) return time;
  return Math.min(time, etToInstant(date)! + (close - LAST_MINUTES) * 60_000);
}
