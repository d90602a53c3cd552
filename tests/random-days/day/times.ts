/** When the events of a day happen: in one stretch, or in an evening and the next morning. */
import { addDays } from '../../../app/shared/calendar-dates';
import { etToInstant } from '../../../app/shared/market-time';
import { nextTradingDay } from '../../../app/shared/trading-calendar';
import type { DayPlan } from './plan';

export const STRETCH_SECONDS = 20 * 60;

/** When the user comes back after a night. In Eastern Time. */
const MORNING = '09:25';

type Times = Pick<DayPlan, 'opening' | 'night'>;

/** Returns the stretch in which an event happens. Seconds count from the day's start, from 1 on. */
export const stretchOf = (second: number) => Math.max(0, Math.ceil(second / STRETCH_SECONDS) - 1);

export function startOf({ opening }: Times, stretch: number): number {
  return stretch === 0
    ? etToInstant(opening.date, opening.time)!
    : etToInstant(nextTradingDay(addDays(opening.date, 1)), MORNING)!;
}

/** Returns the time of an event. The night takes no seconds. */
export function timeOf(plan: Times, second: number): number {
  const stretch = stretchOf(second);
  return startOf(plan, stretch) + (second - stretch * STRETCH_SECONDS) * 1000;
}
