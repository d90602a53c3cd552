import type { MarketBar } from '../../../shared/market-bars';
import { toEpochSeconds } from '../../../shared/value-readers';
import { tokenColor } from './token-color';

/** `time` is in whole epoch seconds. */
export interface Candle {
  time: number;
  open: number;
  high: number;
  low: number;
  close: number;
}

export interface Point {
  time: number;
  value: number;
}

type Prices = Pick<MarketBar, 'date' | 'open' | 'high' | 'low' | 'close'>;
type Volume = Pick<MarketBar, 'date' | 'open' | 'close' | 'volume'>;

/**
 * Sorts by time with one item per second, as the chart requires. The last bar of a second wins, and
 * bars without a valid time are dropped.
 */
function inOrder<Bar extends { date: string }, Item extends { time: number }>(
  bars: readonly Bar[],
  toItem: (bar: Bar, time: number) => Item,
): Item[] {
  const items: Item[] = [];
  for (const bar of bars) {
    const time = toEpochSeconds(bar.date);
    if (time > 0) items.push(toItem(bar, time));
  }
  items.sort((a, b) => a.time - b.time);
  return items.filter((item, index) => item.time !== items[index + 1]?.time);
}

/** Whether only the last drawn bar has changed, or bars follow it. Live lists share older bars. */
export function continuesBars(drawn: readonly MarketBar[], bars: readonly MarketBar[]): boolean {
  const last = drawn.length - 1;
  return (
    last >= 0 &&
    bars[last]?.date === drawn[last]!.date &&
    drawn.every((bar, index) => index === last || bar === bars[index])
  );
}

export function toCandles(bars: readonly Prices[]): Candle[] {
  return inOrder(bars, ({ open, high, low, close }, time) => ({ time, open, high, low, close }));
}

export function toCloses(candles: readonly Candle[]): Point[] {
  return candles.map(({ time, close }) => ({ time, value: close }));
}

/** Green if the price rose or was unchanged, red if it fell. A missing volume is 0. */
export function toVolumes(bars: readonly Volume[]): (Point & { color: string })[] {
  const [rising, falling] = [tokenColor('gain', 0.4), tokenColor('loss', 0.4)];
  return inOrder(bars, ({ open, close, volume }, time) => ({
    time,
    value: volume || 0,
    color: close >= open ? rising : falling,
  }));
}
