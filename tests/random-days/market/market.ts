/**
 * Prices of any symbol at any time, computed from a seed. The past and the live stream are the same
 * road, so every bar can be recomputed.
 */
import { findBarStart } from '../../../app/shared/bar-starts';
import { addDays } from '../../../app/shared/calendar-dates';
import type { MarketBar } from '../../../app/shared/market-bars';
import { etDateOf, etMinutesOfDay, etToInstant } from '../../../app/shared/market-time';
import { isCryptoPair } from '../../../app/shared/symbols';
import {
  isRegularSession,
  isTradingDay,
  latestTradingDay,
  regularCloseOn,
  sessionMinutes,
} from '../../../app/shared/trading-calendar';
import { mixText, uniform } from '../../../stand-ins/market-feed/random';

/** Time between two trades of a symbol. */
export const TICK_MS = 10_000;

/** Trade in regular hours only. */
const QUIET_SYMBOLS = ['ACME'];

const MINUTE_MS = 60_000;
const HALF_HOUR_MS = 30 * MINUTE_MS;
const DAY_MS = 86_400_000;

/** In milliseconds since 1970. */
interface Period {
  from: number;
  to: number;
}

/** From then on, each share counts as `factor` shares. A reverse split has a factor below 1. */
interface Split {
  symbol: string;
  at: number;
  factor: number;
}

/** Live prices are late or missing for all symbols. Histories have them, unless the source is away. */
interface FeedFault extends Period {
  fault: 'late' | 'missing' | 'away';
}

/** Waves of the price: how long they are, and how far they carry it. */
const waves = [
  { periodMs: MINUTE_MS, height: 0.0015 },
  { periodMs: 12 * MINUTE_MS, height: 0.004 },
  { periodMs: 100 * MINUTE_MS, height: 0.01 },
  { periodMs: 3 * DAY_MS, height: 0.03 },
  { periodMs: 60 * DAY_MS, height: 0.15 },
];

interface Series {
  /** By start. */
  bars: Map<number, MarketBar>;
  /** The time of the first trade that isn't in them yet. */
  next: number;
}

function makeBar(time: number, price: number, volume: number): MarketBar {
  const date = new Date(time).toISOString();
  return { date, open: price, high: price, low: price, close: price, volume };
}

function findSession(symbol: string, time: number): boolean {
  if (isCryptoPair(symbol) || isRegularSession(time)) return true;
  const minutes = etMinutesOfDay(time)!;
  const { premarketOpen, extendedClose } = sessionMinutes;
  const isExtended = minutes >= premarketOpen && minutes < extendedClose;
  return isExtended && !QUIET_SYMBOLS.includes(symbol) && isTradingDay(etDateOf(time)!);
}

/** Finds what belongs to the key once. */
function remember<Key, Value>(known: Map<Key, Value>, key: Key, find: () => Value): Value {
  let value = known.get(key);
  if (value === undefined) known.set(key, (value = find()));
  return value;
}

export class Market {
  /** By symbol, and by the day that follows or the half hour in which nobody trades. */
  private readonly closes = new Map<string, number>();
  private readonly keys = new Map<string, { price: number; volume: number }>();
  /** Whether each half hour belongs to a session. Sessions begin and end at full and half hours. */
  private readonly sessions = new Map<string, Map<number, boolean>>();
  /** Periods that were asked for. They grow with the day. */
  private readonly series = new Map<string, Series>();

  readonly splits: readonly Split[];
  // What is added to these lists never changes the past.
  /** From then on, the price is higher or lower by this much. */
  readonly moves: { symbol: string; at: number; percent: number }[] = [];
  /** Nobody can trade the symbol meanwhile. */
  readonly halts: (Period & { symbol: string })[] = [];
  readonly feedFaults: FeedFault[] = [];

  constructor(
    private readonly seed: number,
    split: Split | null = null,
  ) {
    this.splits = split ? [split] : [];
  }

  /** Ends whatever keeps people from trading. What was kept from it at this very moment stays so. */
  calmDown(now: number): void {
    for (const period of [...this.halts, ...this.feedFaults])
      period.to = Math.min(period.to, now + 1);
  }

  /** The random numbers of a symbol. */
  private readonly keysOf = (symbol: string) =>
    remember(this.keys, symbol, () => ({
      price: mixText(symbol, this.seed),
      volume: mixText(symbol, 7),
    }));

  priceAt(symbol: string, time: number): number {
    const key = this.keysOf(symbol).price;
    let height = 0;
    for (let index = 0; index < waves.length; index += 1) {
      const wave = waves[index]!;
      const place = time / wave.periodMs;
      const before = Math.floor(place);
      const from = uniform(key + index, before);
      const to = uniform(key + index, before + 1);
      height += wave.height * (from + (to - from) * (place - before) - 0.5) * 2;
    }
    let price = (50 + 150 * uniform(key, -1)) * Math.exp(height);
    for (const move of this.moves) {
      if (move.symbol === symbol && time >= move.at) price *= 1 + move.percent / 100;
    }
    return this.rescale(symbol, price, -Infinity, time);
  }

  /** Returns a price in the shares of a later time. */
  rescale(symbol: string, price: number, from: number, to: number): number {
    let rescaled = price;
    for (const split of this.splits) {
      if (split.symbol === symbol && from < split.at && split.at <= to) rescaled /= split.factor;
    }
    return Math.round(rescaled * 100) / 100;
  }

  latestPrice(symbol: string, time: number): number {
    const latest = Math.floor(time / TICK_MS) * TICK_MS;
    if (this.isTrading(symbol, latest)) return this.priceAt(symbol, latest);
    const halt = this.findHalt(symbol, latest);
    if (halt) return this.latestPrice(symbol, halt.from - 1);
    // Markets open and close at full and half hours.
    return remember(this.closes, `${symbol} ${Math.floor(time / HALF_HOUR_MS)}`, () => {
      let at = latest;
      while (!this.isTrading(symbol, at)) at -= TICK_MS;
      return this.rescale(symbol, this.priceAt(symbol, at), at, time);
    });
  }

  /** Returns the latest price at each moment of a period. */
  pricesOf(symbol: string, { from, to }: Period): number[] {
    const prices: number[] = [];
    for (let time = Math.floor(from / TICK_MS) * TICK_MS; time <= to; time += TICK_MS)
      prices.push(this.latestPrice(symbol, time));
    return prices;
  }

  /** The last price of the regular session before that day; for a pair, the first of the day. */
  previousClose(symbol: string, time: number): number {
    if (isCryptoPair(symbol)) return this.priceAt(symbol, etToInstant(etDateOf(time)!)!);
    const today = etDateOf(time)!;
    return remember(this.closes, `${symbol} ${today}`, () => {
      const date = latestTradingDay(addDays(today, -1));
      const at = etToInstant(date)! + regularCloseOn(date) * MINUTE_MS - TICK_MS;
      return this.rescale(symbol, this.priceAt(symbol, at), at, time);
    });
  }

  /** With premarket and after hours, except for those that few people trade. */
  isTrading(symbol: string, time: number): boolean {
    return this.isSession(symbol, time) && !this.findHalt(symbol, time);
  }

  private isSession(symbol: string, time: number): boolean {
    const halfHours = remember(this.sessions, symbol, () => new Map<number, boolean>());
    return remember(halfHours, Math.floor(time / HALF_HOUR_MS), () => findSession(symbol, time));
  }

  findFeedFault = (time: number): FeedFault['fault'] | undefined =>
    this.feedFaults.find(({ from, to }) => time >= from && time < to)?.fault;

  private findHalt(symbol: string, time: number): Period | undefined {
    return this.halts.find((halt) => halt.symbol === symbol && time >= halt.from && time < halt.to);
  }

  private volumeAt(symbol: string, time: number): number {
    return 100 + Math.floor(uniform(this.keysOf(symbol).volume, time / TICK_MS) * 900);
  }

  /** The trade at that moment, which must be a multiple of `TICK_MS`. */
  tradeAt(symbol: string, time: number): MarketBar {
    return makeBar(time, this.priceAt(symbol, time), this.volumeAt(symbol, time));
  }

  /**
   * The bars of a period as a source lists them now, oldest first. The last one may still be
   * forming.
   */
  barsOf(
    symbol: string,
    barSeconds: number,
    period: { from: number; to: number },
    now: number,
  ): MarketBar[] {
    const { from } = period;
    const to = Math.min(period.to, now);
    // A sample of the trades is enough for daily bars, of which hundreds are read.
    const stepMs = barSeconds < 86_400 ? TICK_MS : HALF_HOUR_MS;
    const key = [symbol, barSeconds, from].join();
    let series = this.series.get(key);
    if (!series || series.next - stepMs > to) {
      series = { bars: new Map(), next: Math.ceil(from / stepMs) * stepMs };
      this.series.set(key, series);
    }
    const { bars } = series;
    for (; series.next <= to; series.next += stepMs) {
      const time = series.next;
      const start = this.isTrading(symbol, time) ? findBarStart(time, barSeconds, symbol) : null;
      if (start === null) continue;
      const price = this.priceAt(symbol, time);
      const volume = this.volumeAt(symbol, time);
      const bar = bars.get(start);
      if (bar) {
        bar.high = Math.max(bar.high, price);
        bar.low = Math.min(bar.low, price);
        bar.close = price;
        bar.volume += volume;
      } else bars.set(start, makeBar(start, price, volume));
    }
    return [...bars].map(([start, bar]) => {
      if (this.splits.length === 0) return { ...bar };
      const rescale = (price: number) => this.rescale(symbol, price, start, now);
      return {
        ...bar,
        open: rescale(bar.open),
        high: rescale(bar.high),
        low: rescale(bar.low),
        close: rescale(bar.close),
      };
    });
  }
}
