import { clamp } from '../../shared/clamp';
import type { MarketBar } from '../../shared/market-bars';
import {
  comesBack,
  isEarlyPremarketBar,
  isSpikeBar,
  localBarBaseline,
  median,
  parseBarForRepair,
  spikeBaselineFloors,
  type BarBaseline,
  type BarForRepair,
} from './bar-spikes';

/** What is usual among all the bars, for where those before a bar tell nothing. */
function baselineOf(bars: readonly BarForRepair[]): BarBaseline {
  const usual = (measure: (bar: BarForRepair) => number) =>
    median(bars.map(measure).filter((value) => value > 0)) ?? 0;
  return {
    range: Math.max(
      usual(({ high, low }) => high - low),
      spikeBaselineFloors.range,
    ),
    body: Math.max(
      usual(({ open, close }) => Math.abs(close - open)),
      spikeBaselineFloors.body,
    ),
    volume: usual(({ volume }) => volume),
  };
}

/** Draws the bars from one index to another as a calm walk between their neighbours. */
function calm(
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

/**
 * Takes out the bad prints of the early premarket. Expects the bars in the order of time; without a
 * bad print it returns the same list. A run of bars that no other follows yet stays as it is.
 * `priceBefore` is the last price before the first bar.
 */
export function repairBarSpikes(bars: MarketBar[], priceBefore?: number | null): MarketBar[] {
  if (bars.length < 3 || !bars.some(isEarlyPremarketBar)) return bars;
  const parsed = bars.map(parseBarForRepair).filter((bar) => bar !== null);
  if (parsed.length < bars.length) return bars;

  const overall = baselineOf(parsed);
  const closeBefore = (index: number) =>
    parsed[index - 1]?.close ?? priceBefore ?? parsed[index]!.open;
  const isSpike = parsed.map((bar, index) => {
    if (!isEarlyPremarketBar(bar)) return false;
    const previousClose = closeBefore(index);
    const nextOpen = parsed[index + 1]?.open ?? bar.close;
    const baseline = localBarBaseline(parsed, index, overall);
    return isSpikeBar(bar, baseline, previousClose, nextOpen);
  });
  if (!isSpike.includes(true)) return bars;

  const repaired = [...bars];
  for (let index = 0; index < parsed.length; index += 1) {
    if (!isSpike[index]) continue;
    const from = index;
    while (isSpike[index + 1]) index += 1;
    const run = parsed.slice(from, index + 1);
    const next = parsed[index + 1];
    const previousClose = closeBefore(from);
    if (!next || !comesBack(run, previousClose, next.open)) continue;
    calm(parsed, [from, index], previousClose, overall);
    for (let place = from; place <= index; place += 1) {
      const { raw, open, high, low, close, volume } = parsed[place]!;
      repaired[place] = { ...raw, open, high, low, close, volume };
    }
  }
  return repaired;
}
