import { clamp } from '../../../shared/clamp';
import type { MarketBar } from '../../../shared/market-bars';
import {
  isEarlyPremarketBar,
  isSpikeBar,
  localBarBaseline,
  median,
  parseBarForRepair,
  spikeBaselineFloors,
  type BarBaseline,
  type BarForRepair,
} from '../../strategy-engine';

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
function calm(bars: BarForRepair[], from: number, to: number, overall: BarBaseline): void {
  const [first, last] = [bars[from]!, bars[to]!];
  const count = to - from + 1;
  const baseline = localBarBaseline(bars, from, overall);
  const wick = Math.max(0.005, 0.35 * baseline.range);
  const volume = baseline.volume > 0 ? baseline.volume : first.volume;

  const start = bars[from - 1]?.close ?? first.open;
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
 * Takes out the bad prints of the first minutes of the premarket, 08:00 to 08:06. Expects the bars
 * in the order of time; without a spike it answers the same list.
 */
export function repairBarSpikes(bars: MarketBar[]): MarketBar[] {
  if (bars.length < 3 || !bars.some(isEarlyPremarketBar)) return bars;
  const parsed = bars.map(parseBarForRepair).filter((bar) => bar !== null);
  if (parsed.length < bars.length) return bars;

  const overall = baselineOf(parsed);
  const isSpike = parsed.map((bar, index) => {
    if (!isEarlyPremarketBar(bar)) return false;
    const previousClose = parsed[index - 1]?.close ?? bar.open;
    const nextOpen = parsed[index + 1]?.open ?? bar.close;
    const baseline = localBarBaseline(parsed, index, overall);
    return isSpikeBar(bar, baseline, previousClose, nextOpen);
  });
  if (!isSpike.includes(true)) return bars;

  for (let index = 0; index < parsed.length; index += 1) {
    if (!isSpike[index]) continue;
    const from = index;
    while (isSpike[index + 1]) index += 1;
    calm(parsed, from, index, overall);
  }
  return parsed.map(({ raw, open, high, low, close, volume }, index) =>
    isSpike[index] ? { ...raw, open, high, low, close, volume } : raw,
  );
}
