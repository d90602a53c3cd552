/** Each function returns one value per bar, NaN where the indicator has none. */
import { addDays } from '../../../../shared/calendar-dates';
import type { MarketBar } from '../../../../shared/market-bars';
import { etDateOf, etToInstant } from '../../../../shared/market-time';
import { RunningEma, RunningRsi, RunningVwap } from '../../../strategy-engine';

type Bars = readonly MarketBar[];

export function computeSma(bars: Bars, period: number): number[] {
  let sum = 0;
  return bars.map(({ close }, index) => {
    sum += close - (index >= period ? bars[index - period]!.close : 0);
    return index >= period - 1 ? sum / period : NaN;
  });
}

export function computeEma(bars: Bars, period: number): number[] {
  const ema = new RunningEma(period);
  return bars.map((bar) => ema.add(bar));
}

export function computeRsi(bars: Bars, period: number): number[] {
  const rsi = new RunningRsi(period);
  return bars.map((bar) => rsi.add(bar));
}

/** The upper and the lower band, at `width` population standard deviations from the mean. */
export function computeBollingerBands(bars: Bars, period: number, width: number): number[][] {
  const means = computeSma(bars, period);
  const deviations = means.map((mean, index) => {
    let squares = 0;
    for (let at = Math.max(0, index - period + 1); at <= index; at += 1) {
      squares += (bars[at]!.close - mean) ** 2;
    }
    return Math.sqrt(squares / period);
  });
  return [width, -width].map((factor) =>
    means.map((mean, index) => mean + factor * deviations[index]!),
  );
}

/** Restarts on each day in Eastern Time. A bar without volume has no value. */
export function buildSessionVwapSeries(bars: Bars): number[] {
  let vwap = new RunningVwap();
  // Runs on every live update, so the time zone is consulted once a day and not for each bar.
  let sessionEndMs = 0;
  return bars.map((bar) => {
    if (Date.parse(bar.date) >= sessionEndMs) {
      vwap = new RunningVwap();
      sessionEndMs = etToInstant(addDays(etDateOf(bar.date)!, 1))!;
    }
    return bar.volume > 0 ? vwap.add(bar) : NaN;
  });
}
