/*
 * Shows the time in New York, the state of the market and a bar for each of the day's three
 * sessions. A clock hook renders the line anew every second, and everything else is derived from
 * that one `now`, so time, label and bars agree. Session borders are minutes since midnight, which
 * `clockText` turns into clock times and `Sessions` into widths.
 */
import { useEffect, useState } from 'react';
import { etDateOf, etTimeOf } from '../../shared/market-time';
import { formatCalendarDate } from '../foundation/format';
import { useI18n, type Language } from '../foundation/i18n';
import {
  intentTones,
  readTradingDay,
  summarizeMarketSession,
  type TradingDay,
} from '../foundation/readouts';
import { classNames, StatusDot } from '../foundation/ui';
import { useShellTexts } from './texts';

/**
 * Each tick stores a new `Date`, which reruns the effect and sets the next timer. The delay is
 * taken from the clock each time, so lateness doesn't add up: at 250 ms past the second it waits
 * 750 ms. The cleanup stops the chain on unmount.
 */
function useClock(): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    // Wakes at the turn of each second, so that the shown time never lags by most of one.
    const timer = setTimeout(() => setNow(new Date()), 1000 - (Date.now() % 1000));
    return () => clearTimeout(timer);
  }, [now]);
  return now;
}

/**
 * Turns minutes since midnight into a clock time: 570 is 9 hours and 30 minutes, so `09:30`.
 */
function clockText(minute: number): string {
  return `${String(Math.floor(minute / 60)).padStart(2, '0')}:${String(minute % 60).padStart(2, '0')}`;
}

function weekdayName(date: string, language: Language): string {
  const locale = language === 'he' ? 'he-IL' : 'en-US';
  return formatCalendarDate(date, { weekday: 'long' }, locale);
}

/** Where New York stands in its trading day. */
export function DayLine() {
  const { language, t } = useI18n();
  const texts = useShellTexts();
  const now = useClock();
  const time = etTimeOf(now) ?? '';
  // `until` is the next border, with its date and minute. While the market is closed that may be
  // on a later day, so the text below adds the weekday; in the other phases the time is enough.
  const { phase, until, borders } = readTradingDay(now);
  const session = summarizeMarketSession(now, t);
  // `10:45:30` gives 10, 45 and 30. An empty time splits into one empty string, which becomes 0,
  // and the defaults fill in the rest.
  const [hour = 0, minute = 0, second = 0] = time.split(':').map(Number);
  const isToday = until.date === etDateOf(now);
  // The bars belong to the day of `until`. If that isn't today, none of it has passed and they
  // stay empty. Otherwise 10:45:30 gives 645.5 minutes.
  const elapsed = isToday ? hour * 60 + minute + second / 60 : 0;

  return (
    <section aria-label={texts.newYork}>
      <div className="flex items-end justify-between gap-6">
        <div>
          <p className="text-sm text-muted">
            <span className="lang-text">{texts.newYork}</span>
          </p>
          <p className="figure mt-1 text-4xl font-medium tracking-tight">
            {time.slice(0, 5)}
            <span className="text-muted">{time.slice(5)}</span>
          </p>
        </div>
        <p className="flex items-center gap-3 pb-1 text-lg">
          <StatusDot tone={intentTones[session.intent]} live={phase === 'regular'} />
          <span className="lang-text">
            {session.label}
            <span className="text-muted">
              {' · '}
              {phase === 'closed'
                ? `${texts.opens} ${weekdayName(until.date, language)} `
                : `${texts.until} `}
              <span className="figure">{clockText(until.minute)}</span>
            </span>
          </span>
        </p>
      </div>
      <Sessions borders={borders} elapsed={elapsed} />
    </section>
  );
}

interface SessionsProps {
  borders: TradingDay['borders'];
  /** Minutes since midnight in New York; none before the shown day. */
  elapsed: number;
}

/** The day's three sessions, each as wide as it is long, with what has passed of them. */
function Sessions({ borders, elapsed }: SessionsProps) {
  // The four borders must rise, since each session's length is both its share of the width and the
  // divisor below. Neighbouring sessions share a border, so only the last one prints its end.
  const [start, open, close, end] = borders;
  return (
    <div aria-hidden className="mt-6 flex gap-1" dir="ltr">
      {[
        { from: start, to: open, colour: 'bg-info' },
        { from: open, to: close, colour: 'bg-accent' },
        { from: close, to: end, colour: 'bg-info' },
      ].map(({ from, to, colour }) => {
        // The share of the session that has passed, held between 0 and 1. For a session from 570
        // to 960, 765 gives 195 / 390 = 0.5, 300 is raised to 0 and 1000 is cut to 1. A finished
        // session is dimmed.
        const passed = Math.min(Math.max((elapsed - from) / (to - from), 0), 1);
        return (
          <div key={from} style={{ flexGrow: to - from }} className="basis-0">
            <div className="h-1 overflow-clip rounded-full bg-track">
              <div
                style={{ width: `${passed * 100}%` }}
                className={classNames('h-full', colour, passed === 1 && 'opacity-35')}
              />
            </div>
            <div className="figure mt-2 flex justify-between text-xs text-muted">
              <span>{clockText(from)}</span>
              {to === end && <span>{clockText(to)}</span>}
            </div>
          </div>
        );
      })}
    </div>
  );
}
