/** Days of one strategy in hours of its own, while only the server runs. */
import fc from 'fast-check';
import { barSizeToSeconds } from '../../../app/shared/bar-sizes';
import { addDays } from '../../../app/shared/calendar-dates';
import { etToInstant } from '../../../app/shared/market-time';
import { dayPlans } from '../day/plan';
import { PAIR } from '../day/symbols';
import { labStrategyDetails } from './plan';

/** What people trade, when they begin, and the hours in which they let strategies run on it. */
const choices = [
  {
    symbols: ['AAPL', 'ACME'],
    // Before an ordinary day, a half day with a holiday and a weekend, and a clock change.
    dates: ['2026-12-28', '2026-12-24', '2026-10-30'],
    // Some trade before and after the regular session, too.
    hours: ['09:30-16:00', '09:30-16:00', '10:00-15:30', '09:45-12:10', '08:00-17:30'],
  },
  {
    symbols: [PAIR],
    // On the last two, New York's clocks change in the night.
    dates: ['2026-12-26', '2026-10-31', '2027-03-13'],
    hours: ['10:00-15:30', '22:00-02:30'],
  },
];

const sessions = choices.map(({ symbols, dates, hours }) =>
  fc.record({
    symbol: fc.constantFrom(...symbols),
    date: fc.constantFrom(...dates),
    hours: fc.constantFrom(...hours),
  }),
);

/**
 * After the hours, the last bar is still decided on. Shorter than a bar: a stop that is reached in the
 * evening is signalled on the next day.
 */
export const MARGIN_SECONDS = 240;

export const labSessions = fc
  .tuple(
    dayPlans({
      account: 'none',
      happenings: { market: 1, absences: 2 },
      lengths: { minLength: 4, maxLength: 12 },
      strategies: 'lab',
      nights: 1,
      stretchSeconds: 8 * 3600,
    }),
    fc.oneof(...sessions),
    fc.record(labStrategyDetails('5 mins', '15 mins', '30 mins', '1 hour')),
  )
  .map(([plan, { symbol, date, hours }, strategy]) => {
    const [sessionStart = '', sessionEnd = ''] = hours.split('-');
    const barMinutes = barSizeToSeconds(strategy.barSize)! / 60;
    const lastDate = sessionStart < sessionEnd ? date : addDays(date, 1);
    const lengthMs = etToInstant(lastDate, sessionEnd)! - etToInstant(date, sessionStart)!;
    return {
      ...plan,
      opening: { date, time: sessionStart },
      // Pairs also trade meanwhile.
      nights:
        symbol === PAIR
          ? []
          : [{ app: 'sleeps' as const, secondsEarly: 0, days: 1, until: sessionStart }],
      stretchSeconds: lengthMs / 1000 + MARGIN_SECONDS,
      // What lasts a minute elsewhere lasts a bar here.
      happenings: plan.happenings.map((one) =>
        'seconds' in one ? ({ ...one, seconds: one.seconds * barMinutes } as typeof one) : one,
      ),
      split: null,
      windows: 0,
      labStrategies: [{ symbol, ...strategy, deployment: { sessionStart, sessionEnd } }],
    };
  });
