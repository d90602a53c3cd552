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

const currencySigns = new Map([['USD', '$']]);

/** $, CA$ or €, and the code for currencies without a sign of their own: CHF. */
export function currencySign(currency: string | null): string {
  const code = currency ?? 'USD';
  const known = currencySigns.get(code);
  if (known) return known;
  let sign = code;
  // Brokers also use codes that aren't currencies, which throw.
  if (/^[A-Z]{3}$/.test(code)) {
    const parts = new Intl.NumberFormat('en-US', { style: 'currency', currency: code });
    sign = parts.formatToParts(0).find(({ type }) => type === 'currency')?.value ?? code;
  }
  if (/[A-Z]$/.test(sign)) sign += '\u00a0';
  currencySigns.set(code, sign);
  return sign;
}

/**
 * $12.50 or -$12.50. `signed`, for P&L, adds the plus: +$12.50. Zero has no sign. Without a currency
 * the amount is in dollars.
 */
export function formatMoney(
  value: Figure,
  signed = false,
  decimals = 2,
  currency: string | null = null,
): string {
  if (!isFigure(value)) return absentFigure;
  const rounded = roundHalfAwayFromZero(value, decimals);
  const sign = rounded < 0 ? '-' : signed && rounded > 0 ? '+' : '';
  return `${sign}${currencySign(currency)}${formatFixed(Math.abs(rounded), decimals)}`;
}

/** For narrow places: $950, $1.3k, -$2.5M. */
export function formatCompactUsd(value: number): string {
  const text = formatCompact(value, dollarSteps);
  return `${value < 0 && text !== '0' ? '-' : ''}$${text}`;
}
