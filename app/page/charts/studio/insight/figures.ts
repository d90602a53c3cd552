/** The studio's number formats. A missing number reads "--", and zero has no sign. */
import {
  formatPercent,
  formatMoney,
  isFigure,
  roundHalfAwayFromZero,
  type Figure,
} from '../../../foundation/format';

export const ABSENT = '--';

const compactFormat = new Intl.NumberFormat('en-US', {
  notation: 'compact',
  maximumFractionDigits: 2,
});

const plus = (value: Figure) => (isFigure(value) && roundHalfAwayFromZero(value) > 0 ? '+' : '');

export const usd = (value: Figure) => (isFigure(value) ? formatMoney(value) : ABSENT);
export const signedUsd = (value: Figure) => plus(value) + usd(value);
export const percent = (value: Figure, decimals = 2) =>
  isFigure(value) ? formatPercent(value, decimals) : ABSENT;
export const signedPercent = (value: Figure) => plus(value) + percent(value);
export const compact = (value: Figure) => (isFigure(value) ? compactFormat.format(value) : ABSENT);

export function percentChange(value: Figure, base: Figure): number | null {
  return isFigure(value) && isFigure(base) && base !== 0 ? ((value - base) / base) * 100 : null;
}

export function toneOf(value: Figure): 'gain' | 'loss' | 'neutral' {
  if (!value) return 'neutral';
  return value > 0 ? 'gain' : 'loss';
}
