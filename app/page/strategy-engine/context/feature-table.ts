import type { MarketBar } from '../../../shared/market-bars';
import { formatEtTimestamp } from '../../../shared/market-time';
import { mean } from '../indicators/indicators';
import { percentDistance, roundHalfAway } from '../indicators/rounding';
import { runningAtr, runningEma, runningRsi, runningVwap } from '../indicators/running';

const header =
  'bar_time_et,open,high,low,close,volume,range_pct,vwap_session,ema9,ema20,ema50,rsi14,atr14,' +
  'close_vs_vwap_pct,close_vs_ema9_pct,close_vs_ema20_pct,close_vs_ema50_pct,volume_ratio20';

function write(value: number | null | undefined, decimals: number): string {
  return value != null && Number.isFinite(value) ? value.toFixed(decimals) : '';
}

/** Each line shows the indicators as they stood at its bar, counted from the first line. */
export function barsToFeatureCsv(bars: MarketBar[]): string {
  const averages = [runningVwap(), runningEma(9), runningEma(20), runningEma(50)];
  const [nextRsi, nextAtr] = [runningRsi(14), runningAtr(14)];

  const lines = bars.map((bar, index) => {
    const { open, high, low, close, volume } = bar;
    const levels = averages.map((next) => roundHalfAway(next(bar)));
    const volumes = bars.slice(Math.max(0, index - 19), index + 1).map((recent) => recent.volume);
    const hasVolumes = volumes.length === 20 && volumes.every(Number.isFinite);
    const usualVolume = hasVolumes ? mean(volumes) : null;
    return [
      formatEtTimestamp(bar.date) ?? '',
      ...[open, high, low, close].map((price) => write(price, 4)),
      write(volume, 0),
      write(low > 0 ? ((high - low) / low) * 100 : null, 3),
      ...levels.map((level) => write(level, 4)),
      write(nextRsi(bar), 2),
      write(nextAtr(bar), 4),
      ...levels.map((level) => write(percentDistance(close, level), 2)),
      write(usualVolume ? volume / usualVolume : null, 3),
    ].join(',');
  });
  return [header, ...lines].join('\n');
}
