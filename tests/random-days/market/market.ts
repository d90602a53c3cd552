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

/** From then on, the price is higher or lower by this much. */
export interface PriceMove {
  symbol: string;
  /** Milliseconds since 1970. */
  at: number;
  percent: number;
}

/** Nobody can trade the symbol meanwhile. */
export interface Halt {
  symbol: string;
  from: number;
  to: number;
}

/** Live prices are missing or late for all symbols. Histories have them. */
export interface FeedFault {
  from: number;
  to: number;
  isMissing: boolean;
}

export interface MarketPlan {
  seed: number;
  moves: readonly PriceMove[];
  halts?: readonly Halt[];
  feedFaults?: readonly FeedFault[];
}

/** Waves of the price: how long they are, and how far they carry it. */
const waves = [
  { periodMs: MINUTE_MS, height: 0.0006 },
  { periodMs: 12 * MINUTE_MS, height: 0.004 },
  { periodMs: 100 * MINUTE_MS, height: 0.01 },
  { periodMs: 3 * DAY_MS, height: 0.03 },
  { periodMs: 60 * DAY_MS, height: 0.15 },
];

export class Market {
  private readonly previousCloses = new Map<string, number>();
  private readonly closingPrices = new Map<string, number>();

  constructor(private readonly plan: MarketPlan) {}

  priceAt(symbol: string, time: number): number {
    const key = mixText(symbol, this.plan.seed);
    let height = 0;
    for (const [index, wave] of waves.entries()) {
      const place = time / wave.periodMs;
      const before = Math.floor(place);
      const from = uniform(key + index, before);
      const to = uniform(key + index, before + 1);
      height += wave.height * (from + (to - from) * (place - before) - 0.5) * 2;
    }
    let price = (50 + 150 * uniform(key, -1)) * Math.exp(height);
    for (const move of this.plan.moves) {
      if (move.symbol === symbol && time >= move.at) price *= 1 + move.percent / 100;
    }
    return Math.round(price * 100) / 100;
  }

  /** The price of the latest trade. */
  latestPrice(symbol: string, time: number): number {
    const latest = Math.floor(time / TICK_MS) * TICK_MS;
    if (this.isTrading(symbol, latest)) return this.priceAt(symbol, latest);
    const halt = this.findHalt(symbol, latest);
    if (halt) return this.latestPrice(symbol, halt.from - 1);
    // Markets open and close at full and half hours.
    const key = `${symbol} ${Math.floor(time / HALF_HOUR_MS)}`;
    let price = this.closingPrices.get(key);
    if (price === undefined) {
      let at = latest;
      while (!this.isTrading(symbol, at)) at -= TICK_MS;
      price = this.priceAt(symbol, at);
      this.closingPrices.set(key, price);
    }
    return price;
  }

  /** The last price of the regular session before that day; for a pair, the first of the day. */
  previousClose(symbol: string, time: number): number {
    if (isCryptoPair(symbol)) return this.priceAt(symbol, etToInstant(etDateOf(time)!)!);
    const key = `${symbol} ${etDateOf(time)}`;
    let price = this.previousCloses.get(key);
    if (price === undefined) {
      const date = latestTradingDay(addDays(etDateOf(time)!, -1));
      const close = regularCloseOn(date) * MINUTE_MS;
      price = this.priceAt(symbol, etToInstant(date)! + close - TICK_MS);
      this.previousCloses.set(key, price);
    }
    return price;
  }

  /** With premarket and after hours, except for those that few people trade. */
  isTrading(symbol: string, time: number): boolean {
    if (this.findHalt(symbol, time)) return false;
    if (isCryptoPair(symbol)) return true;
    const date = etDateOf(time)!;
    const minutes = etMinutesOfDay(time)!;
    const { premarketOpen, regularOpen, extendedClose } = sessionMinutes;
    const [open, close] = QUIET_SYMBOLS.includes(symbol)
      ? [regularOpen, regularCloseOn(date)]
      : [premarketOpen, extendedClose];
    return minutes >= open && minutes < close && isTradingDay(date);
  }

  findFeedFault = (time: number): FeedFault | undefined =>
    this.plan.feedFaults?.find((fault) => time >= fault.from && time < fault.to);

  private findHalt(symbol: string, time: number): Halt | undefined {
    return this.plan.halts?.find(
      (halt) => halt.symbol === symbol && time >= halt.from && time < halt.to,
    );
  }

  /** The trade at that moment, which must be a multiple of `TICK_MS`. */
  tradeAt(symbol: string, time: number): MarketBar {
    const price = this.priceAt(symbol, time);
    const volume = 100 + Math.floor(uniform(mixText(symbol, 7), time / TICK_MS) * 900);
    const date = new Date(time).toISOString();
    return { date, open: price, high: price, low: price, close: price, volume };
  }

  /** The bars of a period, oldest first. The last one may still be forming. */
  barsOf(symbol: string, barSeconds: number, from: number, to: number): MarketBar[] {
    // A sample of the trades is enough for daily bars, of which hundreds are read.
    const stepMs = barSeconds < 86_400 ? TICK_MS : HALF_HOUR_MS;
    const bars = new Map<number, MarketBar>();
    for (let time = Math.ceil(from / stepMs) * stepMs; time <= to; time += stepMs) {
      if (!this.isTrading(symbol, time)) continue;
      const start = findBarStart(time, barSeconds, symbol);
      if (start === null) continue;
      const trade = this.tradeAt(symbol, time);
      const bar = bars.get(start);
      if (bar) {
        bar.high = Math.max(bar.high, trade.high);
        bar.low = Math.min(bar.low, trade.low);
        bar.close = trade.close;
        bar.volume += trade.volume;
      } else bars.set(start, { ...trade, date: new Date(start).toISOString() });
    }
    return [...bars.values()];
  }
}
