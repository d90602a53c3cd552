/** The closed bars of one feed, merged from history and the live stream. */
import { isDeepStrictEqual } from 'node:util';
import { normalizeBar } from '../../market_data';
import { barSizeToSeconds } from '../../shared/bar-sizes';
import { findClosedUntil } from '../../shared/bar-starts';
import type { MarketBar } from '../../shared/market-bars';
import { isOnOldScale } from '../../shared/old-scale';
import { isDailyBar } from '../../shared/session-window';
import { isCryptoPair } from '../../shared/symbols';
import { isRegularSession } from '../../shared/trading-calendar';
import type { StrategyFeedRequest } from '../../shared/python-strategy-feeds';

const MAX_BARS = 5000;
const RETENTION_BUFFER_DAYS = 1;
const DAY_MS = 86_400_000;
/**
 * After a longer silence, the stream may have failed. Strategies then live on history: often enough to
 * see that the session is about to end.
 */
const MAX_GAP_MS = 3 * 60_000;
/** Ticks look more often. After a longer pause the computer has slept, perhaps over a whole bar. */
const MAX_PAUSE_MS = 60_000;
/** How late the last trades of a bar may arrive. */
const LATE_TRADES_MS = 10_000;

interface CachedBar {
  /** From history, perhaps while it was still forming. */
  loaded?: MarketBar;
  /** From the stream, which may have only its end. */
  live?: MarketBar;
  isClosed: boolean;
}

function joinBars({ loaded, live }: CachedBar): MarketBar {
  if (!loaded || !live) return { ...(live ?? loaded!) };
  return {
    ...live,
    open: loaded.open,
    high: Math.max(loaded.high, live.high),
    low: Math.min(loaded.low, live.low),
    volume: Math.max(loaded.volume, live.volume),
  };
}

export class BarCache {
  private lacksHistory = true;
  /** By date, oldest first. */
  private cached = new Map<string, CachedBar>();
  /** When the newest trades were received. */
  private heardAt = Infinity;
  private checkedAt = Infinity;
  private readonly barSeconds: number;

  constructor(private readonly request: StrategyFeedRequest) {
    this.barSeconds = barSizeToSeconds(request.barSize) ?? 60;
  }

  /** Copies of the closed bars, oldest first. One before a closed bar had no further trades. */
  get bars(): MarketBar[] {
    const cached = [...this.cached.values()];
    return cached.slice(0, cached.findLastIndex(({ isClosed }) => isClosed) + 1).map(joinBars);
  }

  get needsHistory(): boolean {
    // Every tick asks, so the bars aren't copied.
    const bars = [...this.cached.values()].map(({ loaded, live }) => live ?? loaded!);
    return this.lacksHistory || isOnOldScale(this.request, bars, bars.at(-1));
  }

  /** Whether a hole or a split that isn't in the history yet would pass for a jump of the price. */
  get isBroken(): boolean {
    return this.needsHistory && [...this.cached.values()].some(({ loaded }) => loaded);
  }

  /** `hasHole`: a day is missing between others, or today itself. */
  addHistory(rawBars: MarketBar[], requestedAt: number, hasHole: boolean): void {
    const bars = rawBars.flatMap((raw) => this.accept(raw) ?? []);
    if (bars.length === 0) return;
    this.lacksHistory = hasHole;
    // A stream that has fallen silent doesn't tell how the bar in progress ends.
    const isSilent = requestedAt - this.heardAt > MAX_GAP_MS;
    this.heardAt = requestedAt;
    const closedUntil = findClosedUntil(requestedAt, this.barSeconds, this.request.symbol);
    for (const loaded of bars) {
      const isClosed = Date.parse(loaded.date) < closedUntil;
      const known = isClosed || isSilent ? undefined : this.cached.get(loaded.date);
      this.cached.set(loaded.date, { isClosed, ...known, loaded });
    }
    this.tidy();
  }

  /** Returns a final bar as cached, or null if nothing has closed or changed. */
  addLiveBar(raw: MarketBar, isFinal: boolean, now: number): MarketBar | null {
    this.checkSilence(now);
    this.heardAt = now;
    const live = this.accept(raw);
    if (!live) return null;
    const known = this.cached.get(live.date);
    const latest = { ...known, live, isClosed: isFinal || known?.isClosed === true };
    this.cached.set(live.date, latest);
    if (!known) this.tidy();
    const bar = joinBars(latest);
    const isNews = !known?.isClosed || !isDeepStrictEqual(joinBars(known), bar);
    return isFinal && isNews ? bar : null;
  }

  /**
   * Call it before the bars are read. Closes the bar in progress once its time is over: the stream
   * calls it final only after the next trade, which a thinly traded symbol may not have for minutes.
   */
  followClock(now: number): void {
    this.checkSilence(now);
    const closedUntil = findClosedUntil(now - LATE_TRADES_MS, this.barSeconds, this.request.symbol);
    const newest = [...this.cached.values()].at(-1);
    if (newest?.live && Date.parse(newest.live.date) < closedUntil) newest.isClosed = true;
  }

  /** After a silence, bars are missing, or the one in progress lacks its last trades. */
  private checkSilence(now: number): void {
    if (now - this.heardAt > MAX_GAP_MS || now - this.checkedAt > MAX_PAUSE_MS)
      this.lacksHistory = true;
    this.checkedAt = now;
  }

  private accept(raw: MarketBar): MarketBar | null {
    const bar = normalizeBar(raw);
    const { symbol, barSize, extendedHours } = this.request;
    if (!bar || extendedHours || isDailyBar(barSize) || isCryptoPair(symbol)) return bar;
    // The stream goes on after the close, which history doesn't.
    return isRegularSession(bar.date) ? bar : null;
  }

  /** Sorts the bars, whose ISO dates sort as text, and drops the oldest. */
  private tidy(): void {
    const sorted = [...this.cached].sort(([first], [second]) => (first < second ? -1 : 1));
    const retentionMs = (this.request.lookbackDays + RETENTION_BUFFER_DAYS) * DAY_MS;
    const oldestKept = Date.parse(sorted.at(-1)![0]) - retentionMs;
    const kept = sorted.filter(([date]) => Date.parse(date) >= oldestKept);
    this.cached = new Map(kept.slice(-MAX_BARS));
  }
}
