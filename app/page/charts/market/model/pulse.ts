import type { PulseSeries } from '../../../../shared/market-overview';
import { isFigure } from '../../../foundation/format';

export const VIX_SYMBOL = '^VIX';

/** Measures changes in percent from the previous close. Null if the series has too few points. */
function toPulseSeries({ symbol, prevClose, points: closes }: PulseSeries) {
  const reference = prevClose ?? closes[0]?.c;
  if (!isFigure(reference) || reference <= 0) return null;
  const points = closes
    .filter(({ t, c }) => isFigure(Date.parse(t)) && isFigure(c))
    .map(({ t, c }) => ({ time: Date.parse(t), value: 100 * (c / reference - 1) }));
  if (points.length < 2) return null;
  return { symbol, points, lastPct: points.at(-1)!.value };
}

/** The lines of the session pulse. The VIX has none: it is shown as a level. */
export const toPulseLines = (series: PulseSeries[]) =>
  series.filter(({ symbol }) => symbol !== VIX_SYMBOL).flatMap((one) => toPulseSeries(one) ?? []);
