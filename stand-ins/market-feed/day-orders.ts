import { addDays } from '../../app/shared/calendar-dates';
import { etDateOf, etToInstant } from '../../app/shared/market-time';
import { shapeOfExchangeDay } from './day-shape';

/** When a day order submitted at this time expires: at the end of its session. */
export function endOfDayOrder(order: { submittedAt: number; extendedHours: boolean }): number {
  for (let date = etDateOf(order.submittedAt)!; ; date = addDays(date, 1)) {
    const { hours } = shapeOfExchangeDay(date);
    if (!hours) continue;
    const minute = order.extendedHours ? hours.extendedClose : hours.regularClose;
    const end = etToInstant(date)! + minute * 60_000;
    if (end > order.submittedAt) return end;
  }
}
