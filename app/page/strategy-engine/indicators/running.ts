import type { MarketBar } from '../../../shared/market-bars';

/** Takes bar after bar and answers the figure up to there, unrounded; null until it has enough. */
export type RunningIndicator = (bar: MarketBar) => number | null;

/** Starts with the mean of the first values; from then on a new one counts with this weight. */
function smoothedAverage(period: number, weight: number): (value: number) => number | null {
  let count = 0;
  let sum = 0;
  let average = 0;
  return (value) => {
    if (Number.isFinite(value)) {
      count += 1;
      if (count <= period) {
        sum += value;
        average = sum / period;
      } else {
        average = value * weight + average * (1 - weight);
      }
    }
    return count < period ? null : average;
  };
}

export function runningEma(period: number): RunningIndicator {
  const average = smoothedAverage(period, 2 / (period + 1));
  return ({ close }) => average(close);
}

/** With Wilder's averages of the gains and losses. */
export function runningRsi(period: number): RunningIndicator {
  const averageGain = smoothedAverage(period, 1 / period);
  const averageLoss = smoothedAverage(period, 1 / period);
  let previousClose = NaN;
  return ({ close }) => {
    const change = close - previousClose;
    if (Number.isFinite(close)) previousClose = close;
    const gain = averageGain(Math.max(change, 0));
    const loss = averageLoss(Math.max(-change, 0));
    if (gain === null || loss === null) return null;
    return loss === 0 ? 100 : 100 - 100 / (1 + gain / loss);
  };
}

/** Wilder's average of the true range. */
export function runningAtr(period: number): RunningIndicator {
  const average = smoothedAverage(period, 1 / period);
  let previousClose = NaN;
  return ({ high, low, close }) => {
    const toPrevious = Math.max(Math.abs(high - previousClose), Math.abs(low - previousClose));
    previousClose = close;
    return average(Math.max(high - low, toPrevious));
  };
}

/** The typical price, weighted by volume. */
export function runningVwap(): RunningIndicator {
  let traded = 0;
  let volumes = 0;
  return ({ high, low, close, volume }) => {
    if (Number.isFinite(volume) && volume > 0) {
      traded += ((high + low + close) / 3) * volume;
      volumes += volume;
    }
    return volumes > 0 ? traded / volumes : null;
  };
}
