import { addDays } from '../../../shared/calendar-dates';
import { etDateOf, etMinutesOfDay } from '../../../shared/market-time';
import { isTradingDay, marketEarlyClose, sessionMinutes } from '../../../shared/trading-calendar';

export type DayPhase = 'premarket' | 'regular' | 'afterHours' | 'closed';

/** The boundaries of the three sessions, in minutes of the day, Eastern Time. */
type SessionBorders = [premarketOpen: number, open: number, close: number, end: number];

export interface TradingDay {
  phase: DayPhase;
  /** When the phase ends, in Eastern Time. */
  until: { date: string; minute: number };
  /** The sessions of that date: today's, or the next trading day's once today is over. */
  borders: SessionBorders;
}

/** Both sessions after the opening end three hours early on the eves of some holidays. */
const earlyCloseMinutes = 3 * 60;

function bordersOf(date: string): SessionBorders {
  const { premarketOpen, regularOpen, regularClose, extendedClose } = sessionMinutes;
  const early = marketEarlyClose(date) ? earlyCloseMinutes : 0;
  return [premarketOpen, regularOpen, regularClose - early, extendedClose - early];
}

const phases = ['closed', 'premarket', 'regular', 'afterHours'] as const;

export function readTradingDay(now: Date): TradingDay {
  const today = etDateOf(now) ?? '';
  const minute = etMinutesOfDay(now) ?? 0;
  if (isTradingDay(today)) {
    const borders = bordersOf(today);
    const index = borders.findIndex((border) => minute < border);
    const [phase, end] = [phases[index], borders[index]];
    if (phase && end !== undefined) return { phase, until: { date: today, minute: end }, borders };
  }
  let date = addDays(today, 1);
  while (!isTradingDay(date)) date = addDays(date, 1);
  const borders = bordersOf(date);
  return { phase: 'closed', until: { date, minute: borders[0] }, borders };
}
