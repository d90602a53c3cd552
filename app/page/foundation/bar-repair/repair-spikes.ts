import { clamp } from '../../../shared/clamp';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf } from '../../../shared/market-time';
import {
  baselineOf,
  hasReverted,
  isEarlyPremarketBar,
  isSpikeBar,
  localBarBaseline,
  MAX_BARS_BEFORE,
  parseBarForRepair,
  type BarBaseline,
  type BarForRepair,
} from './bar-spikes';

/** One day of minute bars. Using a whole year would take a second. */
const MAX_BASELINE_BARS = 960;

/** Replaces a range of bars with an even path between their neighbours. */
function smooth(
  bars: BarForRepair[],
  [from, to]: [from: number, to: number],
  start: number,
  overall: BarBaseline,
): void {
  const [first, last] = [bars[from]!, bars[to]!];
  const count = to - from + 1;
  const baseline = localBarBaseline(bars, from, overall);
  const wick = Math.max(0.005, 0.35 * baseline.range);
  const volume = baseline.volume > 0 ? baseline.volume : first.volume;

  const reach = Math.max(2 * baseline.range, baseline.body * Math.max(2, count), 0.05);
  const end = clamp(bars[to + 1]?.open ?? last.close, start - reach, start + reach);
  let open = start;
  for (let index = from; index <= to; index += 1) {
    const progress = count === 1 ? 0.5 : (index - from) / (count - 1);
    const close = start + (end - start) * progress;
    const [high, low] = [Math.max(open, close) + wick, Math.min(open, close) - wick];
    bars[index] = { ...bars[index]!, open, high, low, close, volume };
    open = close;
  }
}

/** Repairs the early premarket that starts at `first`. Returns the indexes of the changed bars. */
function repairPremarket(
  bars: BarForRepair[],
  first: number,
  priceBefore: number | null | undefined,
  overall: BarBaseline,
): number[] {
  const closeBefore = (index: number) => bars[index - 1]?.close ?? priceBefore ?? bars[index]!.open;
  const isSpike = bars.map((bar, index) => {
    if (index < first || !isEarlyPremarketBar(bar)) return false;
    const nextOpen = bars[index + 1]?.open ?? bar.close;
    const baseline = localBarBaseline(bars, index, overall);
    return isSpikeBar(bar, baseline, closeBefore(index), nextOpen);
  });
  const changed: number[] = [];
  for (let index = first; index < bars.length; index += 1) {
    if (!isSpike[index]) continue;
    const from = index;
    while (isSpike[index + 1]) index += 1;
    const next = bars[index + 1];
    const previousClose = closeBefore(from);
    const run = bars.slice(from, index + 1);
    if (!next || !hasReverted(run, previousClose, next.open)) continue;
    // Before the day's first bar, there may be a gap. Its own open may be false, too.
    const { date, open } = run[0]!;
    const isFirst = etDateOf(bars[from - 1]?.date) !== etDateOf(date);
    const firstPrice = hasReverted(run, open, next.open) ? open : next.open;
    smooth(bars, [from, index], isFirst ? firstPrice : previousClose, overall);
    for (let place = from; place <= index; place += 1) changed.push(place);
  }
  return changed;
}

/**
 * Removes bad prints from the early premarket. Expects the bars sorted by time, and returns the
 * same list if there is nothing to repair. Bars at the end are kept until another one follows.
 * `priceBefore` is the last price before the first bar.
 */
export function repairBarSpikes(bars: MarketBar[], priceBefore?: number | null): MarketBar[] {
  if (bars.length < 3 || !bars.some(isEarlyPremarketBar)) return bars;
  const overall = baselineOf(bars.slice(0, MAX_BASELINE_BARS));
  let repaired = bars;
  for (let first = 0; first < bars.length; first += 1) {
    if (!isEarlyPremarketBar(bars[first]!)) continue;
    let end = first + 1;
    while (end < bars.length && isEarlyPremarketBar(bars[end]!)) end += 1;
    const start = Math.max(0, first - MAX_BARS_BEFORE);
    const around = repaired.slice(start, end + 1);
    const part = around.map(parseBarForRepair).filter((bar) => bar !== null);
    const isWhole = part.length === around.length;
    const changed = isWhole ? repairPremarket(part, first - start, priceBefore, overall) : [];
    if (changed.length > 0 && repaired === bars) repaired = [...bars];
    for (const index of changed) {
      const { raw, open, high, low, close, volume } = part[index]!;
      repaired[start + index] = { ...raw, open, high, low, close, volume };
    }
    first = end;
  }
  return repaired;
}
