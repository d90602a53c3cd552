export const toDecimals = (value: number, digits: number) => Number(value.toFixed(digits));

/** Percent, with 2 decimals. Divides by the absolute base, so a narrowing loss is a rise. */
export function pctChange(latest: number | undefined, base: number | undefined): number | null {
  if (latest === undefined || !base) return null;
  return toDecimals(((latest - base) / Math.abs(base)) * 100, 2);
}
