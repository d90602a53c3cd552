import { addDays } from '../../app/shared/calendar-dates';
import { etDateOf, etToInstant } from '../../app/shared/market-time';
import { shapeOfExchangeDay } from './day-shape';

/** The end of the session for which a day order given at this time is meant. */
export function endOfDayOrder(order: { submittedAt: number; extendedHours: boolean }): number {
  for (let date = etDateOf(order.submittedAt)!; ; date = addDays(date, 1)) {
    const { hours } = shapeOfExchangeDay(date);
    if (!hours) continue;
    const minute = order.extendedHours ? hours.extendedClose : hours.regularClose;
    const end = etToInstant(date)! + minute * 60_000;
    if (end > order.submittedAt) return end;
  }
}
