import { clamp } from '../../../../shared/clamp';
import type { MarketBar } from '../../../../shared/market-bars';
import { etDateOf, etTimeOf } from '../../../../shared/market-time';
import { RunningAtr } from '../../../strategy-engine';
import { buildSessionVwapSeries } from '../chart/indicators';
import { rthEndTime, rthStartTime } from '../config';
import { percentChange } from './figures';

export type SessionStats = NonNullable<ReturnType<typeof computeSessionStats>>;

/** HH:MM in Eastern Time. */
export const minuteOf = (bar: MarketBar): string => etTimeOf(bar.date)!.slice(0, 5);

const ratio = (value: number, base: number) =>
  Number.isFinite(value) && base > 0 ? value / base : null;

function isRegularHours({ date }: MarketBar): boolean {
  const time = etTimeOf(date)!;
  return time >= rthStartTime && time < rthEndTime;
}

function averageBarRangePct(bars: readonly MarketBar[]): number | null {
  const priced = bars.filter(({ low }) => low > 0);
  const sum = priced.reduce((total, { high, low }) => total + (high - low) / low, 0);
  return ratio(sum * 100, priced.length);
}

/**
 * Summarises valid bars in time order, over all their days. Only the VWAP is that of the last one, like the
 * chart's. Returns null when there are none.
 */
export function computeSessionStats(bars: readonly MarketBar[]) {
  const [first, last] = [bars[0], bars.at(-1)];
  if (!first || !last) return null;

  const vwap = buildSessionVwapSeries(bars).findLast(Number.isFinite);
  const runningAtr = new RunningAtr(14);
  let [atr14, rangeHigh, rangeLow] = [NaN, first.high, first.low];
  let [bullishBars, bearishBars, totalVolume, barsWithVolume] = [0, 0, 0, 0];
  for (const bar of bars) {
    atr14 = runningAtr.add(bar);
    rangeHigh = Math.max(rangeHigh, bar.high);
    rangeLow = Math.min(rangeLow, bar.low);
    if (bar.close > bar.open) bullishBars += 1;
    if (bar.close < bar.open) bearishBars += 1;
    if (bar.volume > 0) {
      totalVolume += bar.volume;
      barsWithVolume += 1;
    }
  }

  const lastPrice = last.close;
  const rthOpen = bars.find(isRegularHours)?.open;
  const rangeAbs = rangeHigh - rangeLow;
  const position = ratio((lastPrice - rangeLow) * 100, rangeAbs);
  return {
    barCount: bars.length,
    sessionDate: etDateOf(last.date)!,
    firstTime: minuteOf(first),
    lastTime: minuteOf(last),
    lastPrice,
    rthChange: rthOpen === undefined ? null : lastPrice - rthOpen,
    rthChangePct: percentChange(lastPrice, rthOpen),
    rangeHigh,
    rangeLow,
    rangeAbs,
    rangePct: ratio(rangeAbs * 100, rangeLow),
    rangePositionPct: position === null ? null : clamp(position, 0, 100),
    vwap: vwap ?? null,
    vwapDistancePct: percentChange(lastPrice, vwap),
    totalVolume: totalVolume || null,
    avgVolume: ratio(totalVolume, barsWithVolume),
    bullishBars,
    bearishBars,
    dojiBars: bars.length - bullishBars - bearishBars,
    bullishSharePct: (bullishBars * 100) / bars.length,
    averageBarRangePct: averageBarRangePct(bars),
    atr14: Number.isFinite(atr14) ? atr14 : null,
    atr14Pct: ratio(atr14 * 100, lastPrice),
  };
}
