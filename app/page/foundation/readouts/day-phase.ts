import { etDateOf, etMinutesOfDay } from '../../../shared/market-time';
import { isTradingDay, regularCloseOn, sessionMinutes } from '../../../shared/trading-calendar';

export type DayPhase = 'premarket' | 'regular' | 'afterHours' | 'closed';

/** Returns the US market's session at that moment, including holidays and early closes. */
export function readDayPhase(now: Date): DayPhase {
  const today = etDateOf(now) ?? '';
  const minute = etMinutesOfDay(now) ?? 0;
  const { premarketOpen, regularOpen, regularClose, extendedClose } = sessionMinutes;
  const close = regularCloseOn(today);
  if (!isTradingDay(today) || minute < premarketOpen) return 'closed';
  if (minute < regularOpen) return 'premarket';
  if (minute < close) return 'regular';
  // After-hours trading always lasts as long.
  return minute < close + extendedClose - regularClose ? 'afterHours' : 'closed';
}
