import { addDays } from '../../app/shared/calendar-dates';
import { minutesPerDay } from './day-shape';
import { createInstruments, type Instrument } from './instruments';
import { minuteMs, MinuteTrades, priceStep, roundPrice, type PriceBar } from './minute-trades';
import { createPricePaths, dateAt, type DayPath } from './price-path';
import { createRecent } from './recent';

export interface MarketOptions {
  /** Another seed is another market. */
  seed?: number;
  /**
   * Lets stocks trade at night, on weekends and on holidays too, as an after-hours market that
   * never closes. Clocks stay as they are: the app compares every quote with the time of day, and a
   * session replayed from Friday would be stale to it. So on a Sunday night the last regular close
   * stands where it stood, quotes move around it under their true time, and are marked as after
   * hours. History holds the same night trades, and the sessions themselves are the same with and
   * without this option.
   */
  alwaysOpen?: boolean;
}

export type Phase = 'pre' | 'regular' | 'post';

export interface Trade {
  price: number;
  size: number;
  at: number;
  phase: Phase;
}

/** A day of one instrument, up to now when it isn't over. */
export interface MarketDay {
  date: string;
  /** The regular session alone; around the clock where there is none. */
  session: PriceBar | null;
  /** Everything since midnight. */
  volume: number;
  lastTrade: Trade | null;
}

/** The market as of its last trade. */
export interface Quote {
  trade: Trade;
  bid: number;
  ask: number;
  dayVolume: number;
  /** The regular session of the trade's day; before its open there is none. */
  session: PriceBar | null;
  previousClose: number;
  /** The price that the change counts from: for a pair that of 24 hours ago. */
  changeBase: number;
}

interface Tally extends MarketDay {
  /** The first minute that isn't counted yet. */
  minute: number;
}

/** Puts the next bar behind one. */
export function joinBars(bar: PriceBar | null, next: PriceBar): PriceBar {
  if (!bar) return next;
  return {
    startsAt: bar.startsAt,
    open: bar.open,
    high: Math.max(bar.high, next.high),
    low: Math.min(bar.low, next.low),
    close: next.close,
    volume: bar.volume + next.volume,
  };
}

function phaseAt({ kind }: Instrument, { shape: { hours } }: DayPath, minute: number): Phase {
  if (kind === 'crypto') return 'regular';
  // A night belongs to the session before it.
  if (!hours || minute < hours.premarketOpen || minute >= hours.regularClose) return 'post';
  return minute < hours.regularOpen ? 'pre' : 'regular';
}

function tradeOf(trades: MinuteTrades, index: number, phase: Phase): Trade {
  return { price: trades.priceOf(index), size: trades.size, at: trades.timeOf(index), phase };
}

/** Counts the minutes before the given one. */
function advance(tally: Tally, instrument: Instrument, path: DayPath, minute: number): void {
  if (tally.minute >= minute) return;
  let last: MinuteTrades | null = null;
  let lastOfSession: MinuteTrades | null = null;
  let session = tally.session && { ...tally.session };
  for (; tally.minute < minute; tally.minute++) {
    if (path.volumes[tally.minute] === 0) continue;
    const trades = new MinuteTrades(instrument, path, tally.minute);
    if (trades.count === 0) continue;
    last = trades;
    tally.volume += trades.volume;
    if (phaseAt(instrument, path, tally.minute) !== 'regular') continue;
    lastOfSession = trades;
    if (session && trades.staysWithin(session.low, session.high)) session.volume += trades.volume;
    else session = joinBars(session, trades.bar()!);
  }
  if (session && lastOfSession) {
    session.close = lastOfSession.priceOf(lastOfSession.count - 1);
    tally.session = session;
  }
  if (last) {
    tally.lastTrade = tradeOf(last, last.count - 1, phaseAt(instrument, path, last.minute));
  }
}

export function createMarket({ seed = 1, alwaysOpen = false }: MarketOptions = {}) {
  const find = createInstruments(seed);
  const pathOf = createPricePaths(alwaysOpen);
  const recallClose = createRecent<number>(50_000);
  const recallTally = createRecent<Tally>(50_000);

  function dayOf(instrument: Instrument, date: string, now: number): MarketDay {
    const fresh = () => ({ date, session: null, volume: 0, lastTrade: null, minute: 0 });
    const tally = recallTally(`${instrument.symbol} ${date}`, fresh);
    // A day that is over and counted needs no path, which costs more than all else.
    if (tally.minute === minutesPerDay && date < dateAt(instrument, now)) return tally;
    const path = pathOf(instrument, date);
    const passed = Math.floor((now - path.startsAt) / minuteMs);
    const minute = Math.max(0, Math.min(minutesPerDay, passed));
    if (tally.minute > minute) Object.assign(tally, fresh());
    advance(tally, instrument, path, minute);
    if (minute === minutesPerDay) return tally;
    const trades = new MinuteTrades(instrument, path, minute);
    const done = trades.countUntil(now);
    if (done === 0) return tally;
    const phase = phaseAt(instrument, path, minute);
    return {
      date,
      session: phase === 'regular' ? joinBars(tally.session, trades.bar(done)!) : tally.session,
      volume: tally.volume + done * trades.size,
      lastTrade: tradeOf(trades, done - 1, phase),
    };
  }

  /** The latest day on or before a date that has what is looked for. */
  function findDay(
    instrument: Instrument,
    date: string,
    now: number,
    sought: 'session' | 'lastTrade',
  ): MarketDay {
    let day = dayOf(instrument, date, now);
    while (!day[sought]) day = dayOf(instrument, addDays(day.date, -1), now);
    return day;
  }

  /** The last price of the latest regular session before a date, found without its other bars. */
  function closeBefore(instrument: Instrument, date: string): number {
    return recallClose(`${instrument.symbol} ${date}`, () => {
      const day = addDays(date, -1);
      const path = pathOf(instrument, day);
      for (let minute = minutesPerDay - 1; minute >= 0; minute--) {
        if (path.volumes[minute] === 0 || phaseAt(instrument, path, minute) !== 'regular') continue;
        const trades = new MinuteTrades(instrument, path, minute);
        if (trades.count > 0) return trades.priceOf(trades.count - 1);
      }
      return closeBefore(instrument, day);
    });
  }

  function priceDayBefore(instrument: Instrument, now: number): number {
    const path = pathOf(instrument, addDays(dateAt(instrument, now), -1));
    const minute = Math.floor((now - path.startsAt) / minuteMs) - minutesPerDay;
    return roundPrice(Math.exp(path.levels[minute]!));
  }

  return {
    alwaysOpen,
    find,
    pathOf,
    dayOf,

    /** What is traded right now; null while nothing is. */
    phaseNow(instrument: Instrument, now: number): Phase | null {
      const path = pathOf(instrument, dateAt(instrument, now));
      const minute = Math.min(minutesPerDay - 1, Math.floor((now - path.startsAt) / minuteMs));
      return path.volumes[minute] === 0 ? null : phaseAt(instrument, path, minute);
    },

    quote(instrument: Instrument, now: number): Quote {
      const day = findDay(instrument, dateAt(instrument, now), now, 'lastTrade');
      const trade = day.lastTrade!;
      const sessionDay =
        trade.phase === 'pre' ? day : findDay(instrument, day.date, now, 'session');
      const step = priceStep(trade.price);
      const halfSpread = step * Math.max(1, Math.round((trade.price * 0.00005) / step));
      const previousClose = closeBefore(instrument, sessionDay.date);
      return {
        trade,
        bid: roundPrice(trade.price - halfSpread),
        ask: roundPrice(trade.price + halfSpread),
        dayVolume: day.volume,
        session: sessionDay.session,
        previousClose,
        changeBase: instrument.kind === 'crypto' ? priceDayBefore(instrument, now) : previousClose,
      };
    },
  };
}

export type Market = ReturnType<typeof createMarket>;
