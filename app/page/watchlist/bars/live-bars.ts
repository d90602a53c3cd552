/** Puts live prices into lists of bars, which are in the order of time and never changed in place. */
import { barSizeToSeconds } from '../../../shared/bar-sizes';
import { findBarStart } from '../../../shared/bar-starts';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { toFiniteNumberOrNull, toMilliseconds } from '../../../shared/value-readers';
import { isEarlyPremarketBar, repairBarSpikes } from '../../strategy-engine';
import { readBar } from './read-bars';

/** Ten hours of one-minute bars. */
const MAX_BARS = 600;
const SHORT_BARS_SPAN_SECONDS = 2 * 3600;
/** How far a price's own time may lie behind the newest bar and still belong to it. */
const LATE_PRICE_SECONDS = 300;

/** How many bars strategies and alerts get to read: bars below a minute span two hours. */
export function liveBarLimit(barSize: string): number {
  const seconds = barSizeToSeconds(barSize) ?? 60;
  return seconds >= 60 ? MAX_BARS : Math.ceil(SHORT_BARS_SPAN_SECONDS / seconds);
}

/**
 * A bar tells when it began, not when its last price came: that was just now, or when the bar ended.
 * Its beginning would seem older than the ticks which came before it.
 */
export function lastPriceTime(start: string, barSize: string, now: number): string {
  const startsAt = Date.parse(start);
  const end = startsAt + (barSizeToSeconds(barSize) ?? 60) * 1000 - 1;
  return new Date(Math.max(startsAt, Math.min(now, end))).toISOString();
}

interface Place {
  index: number;
  /** The bar that is there already. */
  known?: MarketBar;
}

function findPlace(bars: readonly MarketBar[], time: number): Place {
  // From the end: a live bar is nearly always the last one or follows it.
  const before = bars.findLastIndex(({ date }) => Date.parse(date) <= time);
  const known = bars[before];
  return known && Date.parse(known.date) === time
    ? { index: before, known }
    : { index: before + 1 };
}

function put(bars: MarketBar[], { index, known }: Place, bar: MarketBar): MarketBar[] {
  const changed = bars.toSpliced(index, known ? 1 : 0, bar);
  // Some spikes show only once the bar after them has begun.
  const isNearSpikes = [bar, changed[index - 1]].some((one) => one && isEarlyPremarketBar(one));
  return isNearSpikes ? repairBarSpikes(changed) : changed;
}

/**
 * A live bar tells only what was traded since somebody follows it, and the same bar of a history what
 * was traded until it was read: together they make the whole. A bar without a time or without a price
 * leaves the list as it is.
 */
export function mergeLiveBar(
  bars: MarketBar[],
  { bar: told }: Pick<LiveBarEvent, 'bar'>,
): MarketBar[] {
  const bar = readBar(told);
  if (!bar) return bars;
  const place = findPlace(bars, Date.parse(bar.date));
  const { known, index } = place;
  if (!known) return put(bars, place, bar);
  // A stream that comes back ends its last bar late, without what was traded since.
  if (index < bars.length - 2) return bars;
  return put(bars, place, {
    ...known,
    ...bar,
    open: known.open,
    high: Math.max(known.high, bar.high),
    low: Math.min(known.low, bar.low),
    volume: Math.max(known.volume, bar.volume),
  });
}

interface LivePrice extends Pick<LiveTickEvent, 'symbol' | 'barSize'> {
  tick: Pick<LiveTickEvent['tick'], 'date' | 'close'>;
}

/** Moves the bar of the price's time, or begins it. */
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

  // A provider's clock may be behind the bars.
  const newest = Date.parse(bars.at(-1)?.date ?? '');
  const isLate =
    start < newest && newest - start <= Math.max(LATE_PRICE_SECONDS, 2 * seconds) * 1000;
  const place = findPlace(bars, isLate ? newest : start);
  // A provider's first price may be of another day.
  if (start < newest && !place.known) return bars;
  const isoDate = new Date(start).toISOString();
  // Not where the last one has closed: nothing was traded between there and here.
  const prices = { open: price, high: price, low: price, close: price };
  const bar = place.known ?? { date: isoDate, ...prices, volume: 0 };
  const [high, low] = [Math.max(bar.high, price), Math.min(bar.low, price)];
  return put(bars, place, { ...bar, high, low, close: price });
}
