import { addDays } from '../../app/shared/calendar-dates';
import { minutesPerDay } from './day-shape';
import { createInstruments, type Instrument } from './instruments';
import { minuteMs, MinuteTrades, priceStep, roundPrice, type PriceBar } from './minute-trades';
import { createPricePaths, dateAt, type DayPath } from './price-path';
import { createRecent } from './recent';

export interface MarketOptions {
  /** Seed of the random prices. */
  seed?: number;
  /**
   * Keeps stocks trading at night, on weekends and on holidays, as an endless after-hours session.
   * Quotes have the real time, because the app would reject a replayed session as stale: on a
   * Sunday night the last regular close stays, and after-hours quotes move around it. History
   * contains the same night trades, and regular sessions are the same with and without this option.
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

/** A day of one instrument, up to now if it isn't over. */
export interface MarketDay {
  date: string;
  /** The regular session only; the whole day for instruments without one. */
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
  /** The regular session of the last trade's day; null before its open. */
  session: PriceBar | null;
  previousClose: number;
  /** The reference price of the change; for a pair, the price 24 hours ago. */
  changeBase: number;
}

interface Tally extends MarketDay {
  /** The first minute that isn't included yet. */
  minute: number;
}

/** Extends a bar with the next one. */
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
  // A night belongs to the previous session.
  if (!hours || minute < hours.premarketOpen || minute >= hours.regularClose) return 'post';
  return minute < hours.regularOpen ? 'pre' : 'regular';
}

function tradeOf(trades: MinuteTrades, index: number, phase: Phase): Trade {
  return { price: trades.priceOf(index), size: trades.size, at: trades.timeOf(index), phase };
}

/** Aggregates the minutes before the given one. */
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
    // A complete, cached day skips the price path, which is the expensive part.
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

  /** The latest day on or before a date for which `find` returns a result. */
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

  /** Close of the latest regular session before a date, computed without its other bars. */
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

    /** The current market phase; null while the market is closed. */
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
