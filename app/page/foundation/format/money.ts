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

/** Signed: +$12.50 or -$12.50. Unsigned: $12.50, and a negative amount in parentheses. */
export function formatMoney(value: Figure, signed = false): string {
  if (!isFigure(value)) return absentFigure;
  const negative = roundHalfAwayFromZero(value) < 0;
  const amount = `$${formatFixed(Math.abs(value))}`;
  if (signed) return (negative ? '-' : '+') + amount;
  return negative ? `(${amount})` : amount;
}

/** $12.50 or -$12.50. A missing amount counts as zero. */
export function formatPlainMoney(value: Figure): string {
  const amount = isFigure(value) ? value : 0;
  return `${roundHalfAwayFromZero(amount) < 0 ? '-' : ''}$${formatFixed(Math.abs(amount))}`;
}

/** For narrow places: $950, $1.3k, -$2.5M. */
export function formatCompactUsd(value: number): string {
  const text = formatCompact(value, dollarSteps);
  return `${value < 0 && text !== '0' ? '-' : ''}$${text}`;
}
