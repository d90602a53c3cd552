import { etDateOf, etMinutesOfDay } from '../../../shared/market-time';
import { isTradingDay, marketEarlyClose, sessionMinutes } from '../../../shared/trading-calendar';

export type DayPhase = 'premarket' | 'regular' | 'afterHours' | 'closed';

/** The regular and after-hours sessions end three hours early on the eves of some holidays. */
const EARLY_CLOSE_MINUTES = 3 * 60;

/** Returns the US market's session at that moment, including holidays and early closes. */
export function readDayPhase(now: Date): DayPhase {
  const today = etDateOf(now) ?? '';
  const minute = etMinutesOfDay(now) ?? 0;
  const { premarketOpen, regularOpen, regularClose, extendedClose } = sessionMinutes;
  if (!isTradingDay(today) || minute < premarketOpen) return 'closed';
  if (minute < regularOpen) return 'premarket';
  const early = marketEarlyClose(today) ? EARLY_CLOSE_MINUTES : 0;
  if (minute < regularClose - early) return 'regular';
  return minute < extendedClose - early ? 'afterHours' : 'closed';
}
