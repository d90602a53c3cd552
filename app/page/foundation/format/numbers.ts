/** The placeholder for a missing number. */
export const absentFigure = '—';

export type Figure = number | null | undefined;

const formatters = new Map<string, Intl.NumberFormat>();

function formatterFor(decimals: number, useGrouping: boolean): Intl.NumberFormat {
  const key = `${decimals}${useGrouping}`;
  let formatter = formatters.get(key);
  if (!formatter) {
    formatter = new Intl.NumberFormat('en-US', {
      minimumFractionDigits: decimals,
      maximumFractionDigits: decimals,
      useGrouping,
    });
    formatters.set(key, formatter);
  }
  return formatter;
}

/**
 * Passed as text, a number is rounded by its decimal digits: 1.005 becomes 1.01, although its
 * binary value is slightly below the half.
 */
const asWritten = (value: number) => `${value}` as const;

export function isFigure(value: Figure): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

/** Rounds halves away from zero, and never returns negative zero. */
export function roundHalfAwayFromZero(value: number, decimals = 2): number {
  return Number(formatterFor(decimals, false).format(asWritten(value))) || 0;
}

/** Formats with fixed decimals and thousands separators: 1,234.50. */
export function formatFixed(value: number, decimals = 2): string {
  return formatterFor(decimals, true).format(asWritten(roundHalfAwayFromZero(value, decimals)));
}

/** +1,234.50 or -1.25. What rounds to zero has no sign. */
export function formatSignedFixed(value: number, decimals = 2): string {
  const sign = roundHalfAwayFromZero(value, decimals) > 0 ? '+' : '';
  return sign + formatFixed(value, decimals);
}

export function formatInteger(value: Figure): string {
  return formatFixed(isFigure(value) ? value : 0, 0);
}

/** An English count: 1 trade, 2,500 trades. */
export function formatCount(count: Figure, singular: string): string {
  return `${formatInteger(count)} ${singular}${count === 1 ? '' : 's'}`;
}

export function formatPercent(value: Figure, decimals = 1): string {
  if (!isFigure(value)) return absentFigure;
  return `${formatterFor(decimals, false).format(asWritten(roundHalfAwayFromZero(value, decimals)))}%`;
}

export function formatSignedPercent(value: Figure, decimals = 2): string {
  return isFigure(value) ? `${formatSignedFixed(value, decimals)}%` : absentFigure;
}

/** One tier of a compact format: its threshold (also the divisor), decimals and suffix. */
export type CompactStep = readonly [from: number, decimals: number, letter: string];

/** Formats the absolute value in the first tier that it reaches, or else as an integer. */
export function formatCompact(value: number, steps: readonly CompactStep[]): string {
  const size = Math.abs(value);
  const step = steps.find(([from]) => size >= from);
  const [divisor, decimals, letter] = step ?? [1, 0, ''];
  return formatterFor(decimals, false).format(asWritten(size / divisor)) + letter;
}
