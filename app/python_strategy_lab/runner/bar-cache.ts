/** The closed bars of one feed, merged from history and the live stream. */
import { isDeepStrictEqual } from 'node:util';
import { normalizeBar } from '../../market_data';
import { barSizeToSeconds } from '../../shared/bar-sizes';
import { findClosedUntil } from '../../shared/bar-starts';
import type { MarketBar } from '../../shared/market-bars';
import { isDailyBar } from '../../shared/session-window';
import { isCryptoPair } from '../../shared/symbols';
import { isRegularSession } from '../../shared/trading-calendar';
import type { StrategyFeedRequest } from './types';

const MAX_BARS = 5000;
const RETENTION_BUFFER_DAYS = 1;
const DAY_MS = 86_400_000;
/** A longer silence means that the stream may have been interrupted, for example by sleep. */
const MAX_GAP_MS = 5 * 60_000;
/** How late the last trades of a bar may arrive. */
const LATE_TRADES_MS = 10_000;

/** History has the beginning of a bar that was forming; the live stream may have only its end. */
function joinBars(loaded: MarketBar, live: MarketBar): MarketBar {
  return {
    ...live,
    open: loaded.open,
    high: Math.max(loaded.high, live.high),
    low: Math.min(loaded.low, live.low),
    volume: Math.max(loaded.volume, live.volume),
  };
}

export class BarCache {
  /** Oldest first. */
  bars: MarketBar[] = [];
  needsHistory = true;
  /** Bars that were still forming when history was loaded. */
  private heldBack: MarketBar[] = [];
  /** The latest live bar that the stream hasn't called final. */
  private forming: MarketBar | null = null;
  /** When the newest trades were received. */
  private heardAt = Infinity;
  private readonly barSeconds: number;

  constructor(private readonly request: StrategyFeedRequest) {
    this.barSeconds = barSizeToSeconds(request.barSize) ?? 60;
  }

  addHistory(rawBars: MarketBar[], requestedAt: number): void {
    const loaded = rawBars.flatMap((raw) => this.accept(raw) ?? []);
    if (loaded.length === 0) return;
    this.needsHistory = false;
    this.heardAt = requestedAt;
    const closedUntil = findClosedUntil(requestedAt, this.barSeconds, this.request.symbol);
    const isForming = ({ date }: MarketBar) => Date.parse(date) >= closedUntil;
    const closed = loaded.filter((bar) => !isForming(bar));
    this.heldBack = [];
    for (const bar of loaded.filter(isForming)) {
      const live = this.bars.findLast(({ date }) => date === bar.date);
      if (live) closed.push(joinBars(bar, live));
      else this.heldBack.push(bar);
    }
    this.merge(closed);
  }

  /** After a silence, bars are missing, or the one in progress lacks its last trades. */
  private hear(now: number): void {
    if (now - this.heardAt > MAX_GAP_MS) this.needsHistory = true;
    this.heardAt = now;
  }

  /** Returns the bar as cached, or null when it changed nothing. */
  addClosedBar(raw: MarketBar, now: number): MarketBar | null {
    this.hear(now);
    const live = this.accept(raw);
    if (!live) return null;
    if (this.forming && this.forming.date <= live.date) this.forming = null;
    const beginning = this.heldBack.find(({ date }) => date === live.date);
    const bar = beginning ? joinBars(beginning, live) : live;
    const cached = this.bars.findLast(({ date }) => date === bar.date);
    if (isDeepStrictEqual(cached, bar)) return null;

    // The stream has moved on to a later bar, so this one had no further trades.
    const passedOver = this.heldBack.filter(
      (held) => held.date < bar.date && !this.bars.some(({ date }) => date === held.date),
    );
    this.heldBack = this.heldBack.filter(({ date }) => date >= bar.date);
    this.merge([...passedOver, bar]);
    return bar;
  }

  setFormingBar(bar: MarketBar, now: number): void {
    this.hear(now);
    this.forming = bar;
  }

  /**
   * Adds the live bar in progress once its time is over. The stream calls it final only after the next
   * trade, which a thinly traded symbol may not have for minutes.
   */
  closeElapsedBar(now: number): void {
    const closedUntil = findClosedUntil(now - LATE_TRADES_MS, this.barSeconds, this.request.symbol);
    if (!this.forming || Date.parse(this.forming.date) >= closedUntil) return;
    const elapsed = this.forming;
    this.forming = null;
    this.addClosedBar(elapsed, now);
  }

  private accept(raw: MarketBar): MarketBar | null {
    const bar = normalizeBar(raw);
    const { symbol, barSize, extendedHours } = this.request;
    if (!bar || extendedHours || isDailyBar(barSize) || isCryptoPair(symbol)) return bar;
    // The stream goes on after the close, which history doesn't.
    return isRegularSession(bar.date) ? bar : null;
  }

  /** Incoming bars replace cached ones of the same date. ISO dates sort as text. */
  private merge(incoming: MarketBar[]): void {
    const byDate = new Map<string, MarketBar>();
    for (const bar of [...this.bars, ...incoming]) byDate.set(bar.date, bar);
    const bars = [...byDate.values()].sort((first, second) => (first.date < second.date ? -1 : 1));
    const retentionMs = (this.request.lookbackDays + RETENTION_BUFFER_DAYS) * DAY_MS;
    const oldestKept = Date.parse(bars.at(-1)?.date ?? '') - retentionMs;
    this.bars = bars
      .slice(bars.findIndex(({ date }) => Date.parse(date) >= oldestKept))
      .slice(-MAX_BARS);
  }
}
