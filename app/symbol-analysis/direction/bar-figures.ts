/** Statistics on the latest bars of a chronological list. Null if there are too few bars. */
import type { RecentBar } from './recent-bars';

export function roundByToFixed(value: number | null, decimals = 3): number | null {
  return value === null ? null : Number(value.toFixed(decimals));
}

function average(values: readonly (number | null)[]): number | null {
  const known = values.filter((value) => value !== null);
  return known.length ? known.reduce((sum, value) => sum + value, 0) / known.length : null;
}

/** Change of the close over `steps` bars, in percent. */
export function closeReturnPct(bars: readonly RecentBar[], steps: number): number | null {
  const latest = bars.at(-1)?.close ?? 0;
  const earlier = bars.at(-1 - steps)?.close ?? 0;
  return latest > 0 && earlier > 0 ? roundByToFixed(((latest - earlier) / earlier) * 100) : null;
}

export function averageVolumeRatio(bars: readonly RecentBar[], count: number): number | null {
  return roundByToFixed(average(bars.slice(-count).map(({ volumeRatio }) => volumeRatio)));
}

/** Position of the last close in the high-low range of the bars: 0 at the low, 100 at the high. */
export function closeLocationPct(bars: readonly RecentBar[], count: number): number | null {
  const last = bars.slice(-count);
  const high = Math.max(...last.flatMap((bar) => bar.high ?? []));
  const low = Math.min(...last.flatMap((bar) => bar.low ?? []));
  const close = last.at(-1)?.close;
  if (last.length < 2 || close === undefined || !(high > low)) return null;
  return roundByToFixed(((close - low) / (high - low)) * 100, 1);
}

/** Counts rising and falling bars among the last ones, with the average volume ratio of each. */
export function countDirections(bars: readonly RecentBar[], count: number) {
  const ratios = { up: [] as (number | null)[], down: [] as (number | null)[] };
  let flatBars = 0;
  const last = bars.slice(-count - 1);
  for (const [index, { close, volumeRatio }] of last.slice(1).entries()) {
    const before = last[index]!.close;
    if (close === before) flatBars += 1;
    else ratios[close > before ? 'up' : 'down'].push(volumeRatio);
  }
  return {
    upBars: ratios.up.length,
    downBars: ratios.down.length,
    flatBars,
    upVolumeRatioAvg: roundByToFixed(average(ratios.up)),
    downVolumeRatioAvg: roundByToFixed(average(ratios.down)),
  };
}
