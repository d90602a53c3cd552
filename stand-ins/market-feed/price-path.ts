import { addDays, toCalendarDate } from '../../app/shared/calendar-dates';
import { etDateOf, etToInstant } from '../../app/shared/market-time';
import { cryptoDay, minutesPerDay, shapeOfExchangeDay, type DayShape } from './day-shape';
import type { Instrument } from './instruments';
import { bell, mix } from './random';
import { createRecent } from './recent';
import { shapeWalk, walkBetween, type WalkShape } from './walk';

/** One day of one instrument: price and volume per minute. */
export interface DayPath {
  date: string;
  startsAt: number;
  endsAt: number;
  shape: DayShape;
  /** Logarithms of the price at the start of each minute, and at the end of the last one. */
  levels: Float64Array;
  /** Volatility within each minute. */
  deviations: Float64Array;
  /** Mean volume of each minute; 0 while the market is closed. */
  volumes: Float64Array;
}

const dayMs = 86_400_000;
const referenceYear = 2026;
const yearlyGrowth = { stock: 0.08, fund: 0.07, crypto: 0.2, index: 0.07, future: 0.03 };

/** Deviation of one regular minute, relative to that of the day. */
const regularMinuteDeviation = Math.sqrt(0.75 / 390);
/** These periods divide a day. Sessions begin and end at their boundaries. */
const nightWindowMinutes = 60;
const nightShape = shapeWalk(new Array<number>(nightWindowMinutes).fill(1));

/** Enough for 500 symbols and the history of a few charts, at 35 KB each. */
const keptDays = 1500;

export function dateAt({ kind }: Instrument, instant: number): string {
  return kind === 'crypto' ? toCalendarDate(instant) : etDateOf(instant)!;
}

export function startOf({ kind }: Instrument, date: string): number {
  return kind === 'crypto' ? Date.parse(date) : etToInstant(date)!;
}

function shapeOf({ kind }: Instrument, date: string): DayShape {
  return kind === 'crypto' ? cryptoDay : shapeOfExchangeDay(date);
}

/** Starts near the listed price and rises slightly each year. */
function levelOfYear({ kind, price, seed }: Instrument, year: number): number {
  return Math.log(price) + yearlyGrowth[kind] * (year - referenceYear) + bell(mix(seed, year)) / 15;
}

interface YearShape {
  deviation: number;
  walk: WalkShape;
}

function shapeYear(instrument: Instrument, year: number): YearShape {
  const variances: number[] = [];
  for (let day = Date.UTC(year, 0); day < Date.UTC(year + 1, 0); day += dayMs) {
    variances.push(shapeOf(instrument, toCalendarDate(day)).deviation ** 2);
  }
  const variance = variances.reduce((sum, part) => sum + part, 0);
  return { deviation: Math.sqrt(variance), walk: shapeWalk(variances) };
}

/**
 * In an always-open market, prices fluctuate around their normal path, and each hour of the night
 * ends on it. So the sessions are the same with and without this option.
 */
function enliven({ seed, dailyDeviation }: Instrument, path: DayPath): void {
  const { hours } = path.shape;
  const deviation = dailyDeviation * regularMinuteDeviation;
  for (let start = 0; start < minutesPerDay; start += nightWindowMinutes) {
    if (hours && start >= hours.premarketOpen && start < hours.extendedClose) continue;
    const key = mix(seed, path.startsAt / 1000, start);
    const ripple = walkBetween(key, 0, 0, deviation * Math.sqrt(nightWindowMinutes), nightShape);
    for (let minute = 0; minute < nightWindowMinutes; minute++) {
      path.levels[start + minute]! += ripple[minute]!;
      path.deviations[start + minute] = deviation;
    }
  }
}

export function createPricePaths(alwaysOpen: boolean) {
  const recallYearShape = createRecent<YearShape>(100);
  const recallYear = createRecent<Float64Array>(5000);
  const recallDay = createRecent<DayPath>(keptDays);

  /** The price level at the start of each day of a year. */
  function walkYear(instrument: Instrument, year: number): Float64Array {
    const calendar = instrument.kind === 'crypto' ? 'all days' : 'exchange';
    const shape = recallYearShape(`${calendar} ${year}`, () => shapeYear(instrument, year));
    return walkBetween(
      mix(instrument.seed, year, 1),
      levelOfYear(instrument, year),
      levelOfYear(instrument, year + 1),
      instrument.dailyDeviation * shape.deviation,
      shape.walk,
    );
  }

  function levelOfDay(instrument: Instrument, date: string): number {
    const year = Number(date.slice(0, 4));
    const levels = recallYear(`${instrument.symbol} ${year}`, () => walkYear(instrument, year));
    return levels[(Date.parse(date) - Date.UTC(year, 0)) / dayMs]!;
  }

  function tradingMinutes({ kind, haltedFrom }: Instrument, { hours }: DayShape) {
    if (kind === 'crypto' || (alwaysOpen && !haltedFrom)) return [0, minutesPerDay] as const;
    return [hours?.premarketOpen ?? 0, hours ? (haltedFrom ?? hours.extendedClose) : 0] as const;
  }

  function walkDay(instrument: Instrument, date: string): DayPath {
    const { seed, dailyDeviation, dailyVolume, kind } = instrument;
    const shape = shapeOf(instrument, date);
    const startsAt = startOf(instrument, date);
    const next = addDays(date, 1);
    const deviation = dailyDeviation * shape.deviation;
    const key = mix(seed, startsAt / 1000);
    const volume = dailyVolume * Math.exp(bell(mix(key, 1)) / 4);
    const [opens, closes] = tradingMinutes(instrument, shape);
    const path: DayPath = {
      date,
      startsAt,
      endsAt: startOf(instrument, next),
      shape,
      levels: walkBetween(
        key,
        levelOfDay(instrument, date),
        levelOfDay(instrument, next),
        deviation,
        shape.movement,
      ),
      deviations: shape.movement.deviations.map((part) => part * deviation),
      volumes: shape.volume.map((part, minute) =>
        minute >= opens && minute < closes ? part * volume : 0,
      ),
    };
    if (alwaysOpen && kind !== 'crypto') enliven(instrument, path);
    return path;
  }

  const pathOf = (instrument: Instrument, date: string): DayPath =>
    recallDay(`${instrument.symbol} ${date}`, () => walkDay(instrument, date));
  return Object.assign(pathOf, {
    /** Much cheaper than the day's path. */
    priceAtStartOf: (instrument: Instrument, date: string) =>
      Math.exp(levelOfDay(instrument, date)),
  });
}
