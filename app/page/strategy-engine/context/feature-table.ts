import type { MarketBar } from '../../../shared/market-bars';
import { formatEtTimestamp } from '../../../shared/market-time';
import { mean } from '../indicators/indicators';
import { percentDistance, roundHalfAway } from '../indicators/rounding';
import { RunningAtr, RunningEma, RunningRsi, RunningVwap } from '../indicators/running';

const header =
  'bar_time_et,open,high,low,close,volume,range_pct,vwap_session,ema9,ema20,ema50,rsi14,atr14,' +
  'close_vs_vwap_pct,close_vs_ema9_pct,close_vs_ema20_pct,close_vs_ema50_pct,volume_ratio20';

function write(value: number | null | undefined, decimals: number): string {
  return value != null && Number.isFinite(value) ? value.toFixed(decimals) : '';
}

/** Each line has the indicator values at its bar, calculated from the first line on. */
export function barsToFeatureCsv(bars: MarketBar[]): string {
  const averages = [new RunningVwap(), ...[9, 20, 50].map((period) => new RunningEma(period))];
  const [rsi14, atr14] = [new RunningRsi(14), new RunningAtr(14)];

  const lines = bars.map((bar, index) => {
    const { open, high, low, close, volume } = bar;
    const levels = averages.map((average) => roundHalfAway(average.add(bar)));
    const volumes = bars.slice(Math.max(0, index - 19), index + 1).map((recent) => recent.volume);
    const hasVolumes = volumes.length === 20 && volumes.every(Number.isFinite);
    const averageVolume = hasVolumes ? mean(volumes) : null;
    return [
      formatEtTimestamp(bar.date) ?? '',
      ...[open, high, low, close].map((price) => write(price, 4)),
      write(volume, 0),
      write(low > 0 ? ((high - low) / low) * 100 : null, 3),
      ...levels.map((level) => write(level, 4)),
      write(rsi14.add(bar), 2),
      write(atr14.add(bar), 4),
      ...levels.map((level) => write(percentDistance(close, level), 2)),
      write(averageVolume ? volume / averageVolume : null, 3),
    ].join(',');
  });
  return [header, ...lines].join('\n');
}
