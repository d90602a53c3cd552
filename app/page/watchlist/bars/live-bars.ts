/** Merges live bars and prices into lists of bars, which are sorted by time and never mutated. */
import { barSizeToSeconds } from '../../../shared/bar-sizes';
import { findBarStart } from '../../../shared/bar-starts';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { toFiniteNumberOrNull, toMilliseconds } from '../../../shared/value-readers';
import { isEarlyPremarketBar, repairBarSpikes } from '../../foundation/bar-repair';
import { readBar } from './read-bars';

/** A whole day: today's highs and lows include the premarket until midnight. */
const MAX_MINUTE_BARS = 24 * 60;
const MAX_LONGER_BARS = 600;
const SHORT_BARS_SPAN_SECONDS = 2 * 3600;
/** How much older than the newest bar a price may be and still update it. */
const LATE_PRICE_SECONDS = 300;

/** How many bars strategies and alerts can read. Bars below a minute span two hours. */
export function liveBarLimit(barSize: string): number {
  const seconds = barSizeToSeconds(barSize) ?? 60;
  if (seconds < 60) return Math.ceil(SHORT_BARS_SPAN_SECONDS / seconds);
  return seconds === 60 ? MAX_MINUTE_BARS : MAX_LONGER_BARS;
}

/**
 * Estimates when a bar's last price came: now, or at the end of the bar if that is past. The bar's
 * own timestamp is its start, which would look older than ticks received before it.
 */
export function lastPriceTime(start: string, barSize: string, now: number): string {
  const startsAt = Date.parse(start);
  const end = startsAt + (barSizeToSeconds(barSize) ?? 60) * 1000 - 1;
  return new Date(Math.max(startsAt, Math.min(now, end))).toISOString();
}

interface Slot {
  index: number;
  existing?: MarketBar;
}

function findSlot(bars: readonly MarketBar[], time: number): Slot {
  // Search from the end: a live bar nearly always updates or follows the last one.
  const before = bars.findLastIndex(({ date }) => Date.parse(date) <= time);
  const existing = bars[before];
  return existing && Date.parse(existing.date) === time
    ? { index: before, existing }
    : { index: before + 1 };
}

function put(bars: MarketBar[], { index, existing }: Slot, bar: MarketBar): MarketBar[] {
  const changed = bars.toSpliced(index, existing ? 1 : 0, bar);
  // Some spikes can be detected only once the next bar has begun.
  const isNearSpikes = [bar, changed[index - 1]].some((one) => one && isEarlyPremarketBar(one));
  return isNearSpikes ? repairBarSpikes(changed) : changed;
}

/**
 * Merges a live bar into the list. A live bar covers the trades since streaming began, and the same
 * bar of a history those until it was loaded, so the two are combined. A bar without a time or a
 * price is ignored.
 */
export function mergeLiveBar(
  bars: MarketBar[],
  { bar: received }: Pick<LiveBarEvent, 'bar'>,
): MarketBar[] {
  const bar = readBar(received);
  if (!bar) return bars;
  const slot = findSlot(bars, Date.parse(bar.date));
  const { existing, index } = slot;
  if (!existing) return put(bars, slot, bar);
  // After a reconnect, a stream may finish its last bar late, without the trades since.
  if (index < bars.length - 2) return bars;
  return put(bars, slot, {
    ...existing,
    ...bar,
    open: existing.open,
    high: Math.max(existing.high, bar.high),
    low: Math.min(existing.low, bar.low),
    volume: Math.max(existing.volume, bar.volume),
  });
}

interface LivePrice extends Pick<LiveTickEvent, 'symbol' | 'barSize'> {
  tick: Pick<LiveTickEvent['tick'], 'date' | 'close'>;
}

/** Updates the bar that covers the price's time, or starts a new one. */
export function mergeLivePrice(
  bars: MarketBar[],
  { symbol, barSize, tick }: LivePrice,
): MarketBar[] {
  const seconds = barSizeToSeconds(barSize);
  const price = toFiniteNumberOrNull(tick.close);
  const time = toMilliseconds(tick.date);
  if (price === null || seconds === null || time === null) return bars;
  const start = findBarStart(time, seconds, symbol);
  if (start === null) return bars;

  // A provider's clock may run behind the bars.
  const newest = Date.parse(bars.at(-1)?.date ?? '');
  const isLate =
    start < newest && newest - start <= Math.max(LATE_PRICE_SECONDS, 2 * seconds) * 1000;
  const slot = findSlot(bars, isLate ? newest : start);
  // A provider's first price may be from another day.
  if (start < newest && !slot.existing) return bars;
  const isoDate = new Date(start).toISOString();
  // A new bar opens at this price, not at the last close: nothing traded in between.
  const prices = { open: price, high: price, low: price, close: price };
  const bar = slot.existing ?? { date: isoDate, ...prices, volume: 0 };
  const [high, low] = [Math.max(bar.high, price), Math.min(bar.low, price)];
  return put(bars, slot, { ...bar, high, low, close: price });
}
