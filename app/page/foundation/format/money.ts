import {
  absentFigure,
  formatCompact,
  formatFixed,
  isFigure,
  roundHalfAwayFromZero,
  type CompactStep,
  type Figure,
} from './numbers';

const dollarSteps: readonly CompactStep[] = [
  [1_000_000, 1, 'M'],
  [1_000, 1, 'k'],
];

/** $12.50 or -$12.50. `signed`, for P&L, adds the plus: +$12.50. Zero has no sign. */
export function formatMoney(value: Figure, signed = false, decimals = 2): string {
  if (!isFigure(value)) return absentFigure;
  const rounded = roundHalfAwayFromZero(value, decimals);
  const sign = rounded < 0 ? '-' : signed && rounded > 0 ? '+' : '';
  return `${sign}$${formatFixed(Math.abs(rounded), decimals)}`;
}

/** For narrow places: $950, $1.3k, -$2.5M. */
export function formatCompactUsd(value: number): string {
  const text = formatCompact(value, dollarSteps);
  return `${value < 0 && text !== '0' ? '-' : ''}$${text}`;
}
