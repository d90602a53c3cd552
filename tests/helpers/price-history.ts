/** Invented prices of one symbol: a month of trading days, minute by minute. */
import type { MarketBar } from '../../app/shared/market-bars';
import { etToInstant } from '../../app/shared/market-time';
import { addDays } from '../../app/shared/calendar-dates';
import { isTradingDay, regularCloseOn } from '../../app/shared/trading-calendar';

const MINUTE_MS = 60_000;
const OPEN_MINUTE = 9 * 60 + 30;
const EXTENDED_MINUTES = 30;
const HISTORY_DAYS = 25;

export interface DayShape {
  /** YYYY-MM-DD. */
  date: string;
  /** Percent above the last close. */
  opensAt: number;
  /** Percent above the last close, as points between which the price moves evenly. */
  movesTo: number[];
  hasPremarket: boolean;
  /** Percent above the last close, from the regular close on. By default, the price stays there. */
  afterHours?: number;
}

export interface TradingDay {
  /** One-minute bars, with half an hour of premarket and of after-hours. */
  minutes: MarketBar[];
  /** Those of the regular session. */
  regular: MarketBar[];
  previousClose: number;
}

const toCents = (price: number) => Math.round(price * 100) / 100;

/** A small wave, so that bars have wicks and averages move. */
const wave = (minute: number) => 0.0012 * Math.sin(minute * 1.7) + 0.002 * Math.sin(minute / 9);

function makeDay(previousClose: number, shape: DayShape): TradingDay {
  const closeMinute = regularCloseOn(shape.date);
  const path = [shape.opensAt, ...shape.movesTo];
  const percentAt = (minute: number) => {
    if (minute > closeMinute) return shape.afterHours ?? path.at(-1)!;
    const position = Math.max(0, (minute - OPEN_MINUTE) / (closeMinute - OPEN_MINUTE));
    const leg = Math.min(path.length - 2, Math.floor(position * (path.length - 1)));
    const share = position * (path.length - 1) - leg;
    return path[leg]! + (path[leg + 1]! - path[leg]!) * share;
  };
  const priceAt = (minute: number) =>
    toCents(previousClose * (1 + percentAt(minute) / 100 + wave(minute)));
  const first = OPEN_MINUTE - (shape.hasPremarket ? EXTENDED_MINUTES : 0);
  const midnight = etToInstant(shape.date)!;
  const length = closeMinute + EXTENDED_MINUTES - first;
  const minutes = Array.from({ length }, (_, index): MarketBar => {
    const minute = first + index;
    const [open, close] = [priceAt(minute), priceAt(minute + 1)];
    return {
      date: new Date(midnight + minute * MINUTE_MS).toISOString(),
      open,
      high: toCents(Math.max(open, close) + 0.02),
      low: toCents(Math.min(open, close) - 0.02),
      close,
      volume: 1000 + (minute % 7) * 100,
    };
  });
  const regular = minutes.slice(OPEN_MINUTE - first, closeMinute - first);
  return { minutes, regular, previousClose };
}

/** Returns the trading days that end with the described one, oldest first. */
export function makePriceHistory(last: DayShape): TradingDay[] {
  const dates: string[] = [];
  for (let date = addDays(last.date, -1); dates.length < HISTORY_DAYS; date = addDays(date, -1)) {
    if (isTradingDay(date)) dates.unshift(date);
  }
  const days: TradingDay[] = [];
  const closeOf = () => days.at(-1)?.regular.at(-1)?.close ?? 100;
  dates.forEach((date, index) => {
    const movesTo = [index % 3 === 0 ? -0.8 : 0.6];
    days.push(makeDay(closeOf(), { date, opensAt: 0, movesTo, hasPremarket: true }));
  });
  days.push(makeDay(closeOf(), last));
  return days;
}
