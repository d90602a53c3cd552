/** Parses the CSV of recent bars in a request, and formats a reduced one for the model. */
import { toFiniteNumberOrNull } from '../../shared/value-readers';

/** Values that are missing from the CSV are null. */
export interface RecentBar {
  /** As in the CSV, e.g. `2026-01-05 09:35:00 ET`. */
  time: string;
  open: number | null;
  high: number | null;
  low: number | null;
  close: number;
  volume: number | null;
  rsi14: number | null;
  /** Volume divided by its 20-bar average. */
  volumeRatio: number | null;
  /** Distance of the close from VWAP and EMAs, in percent. */
  fromVwapPct: number | null;
  fromEma9Pct: number | null;
  fromEma20Pct: number | null;
  fromEma50Pct: number | null;
}

/** Returns the bars in the order of the CSV, oldest first. Skips lines without a close. */
export function parseRecentBars(csv: unknown): RecentBar[] {
  if (typeof csv !== 'string') return [];
  const [columns = [], ...lines] = csv
    .split('\n')
    .filter((line) => line.trim())
    .map((line) => line.split(',').map((cell) => cell.trim()));
  return lines.flatMap((cells) => {
    const read = (column: string) => toFiniteNumberOrNull(cells[columns.indexOf(column)]);
    const close = read('close');
    if (close === null) return [];
    return {
      time: cells[columns.indexOf('bar_time_et')] ?? '',
      open: read('open'),
      high: read('high'),
      low: read('low'),
      close,
      volume: read('volume'),
      rsi14: read('rsi14'),
      volumeRatio: read('volume_ratio20'),
      fromVwapPct: read('close_vs_vwap_pct'),
      fromEma9Pct: read('close_vs_ema9_pct'),
      fromEma20Pct: read('close_vs_ema20_pct'),
      fromEma50Pct: read('close_vs_ema50_pct'),
    };
  });
}

/** Returns a CSV with OHLCV only. Unknown values are empty. */
export function formatPlainBars(bars: readonly RecentBar[]): string {
  const write = (value: number | null, decimals: number) =>
    value === null ? '' : String(Number(value.toFixed(decimals)));
  const lines = bars.map(({ time, open, high, low, close, volume }) => {
    const prices = [open, high, low, close].map((price) => write(price, 4));
    return [time, ...prices, write(volume, 0)].join(',');
  });
  return ['bar_time_et,open,high,low,close,volume', ...lines].join('\n');
}

/** Returns the bar size in minutes, derived from the bar times. Null if they are unusable. */
export function findBarMinutes(bars: readonly RecentBar[]): number | null {
  const times = bars.map(({ time }) => {
    const [, day, clock] = /^(\d{4}-\d\d-\d\d)[ T](\d\d:\d\d(?::\d\d)?)/.exec(time) ?? [];
    return Date.parse(`${day}T${clock}Z`) / 60_000;
  });
  // Bars without trades are missing, which can only lengthen an interval.
  const steps = times.map((time, index) => time - (times[index - 1] ?? NaN));
  const shortest = Math.min(...steps.filter((step) => step > 0));
  return Number.isFinite(shortest) ? shortest : null;
}
