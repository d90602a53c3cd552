/**
 * Rounds the values that strategies see and compare. Halves are rounded away from zero based on the
 * exact binary value, like `toFixed`. Returns null unless the value is a finite number.
 */
export function roundHalfAway(value: number | null | undefined, decimals = 4): number | null {
  if (typeof value !== 'number' || !Number.isFinite(value)) return null;
  if (!(decimals >= 0 && decimals <= 100)) return null;
  // Adding 0 turns -0 into 0.
  return Number(value.toFixed(decimals)) + 0;
}

/** Keeps four digits of small prices: at that of SHIB-USD, 0.0000081, an average would be 0. */
export function roundPrice(price: number | null): number | null {
  const isSmall = price !== null && Math.abs(price) < 0.1;
  return isSmall ? Number(price.toPrecision(4)) : roundHalfAway(price);
}

/** Distance of a value from its base, in percent. */
export function percentDistance(
  value: number | null | undefined,
  base: number | null | undefined,
  decimals = 2,
): number | null {
  if (value == null || !base) return null;
  return roundHalfAway(((value - base) / base) * 100, decimals);
}

/** A value divided by its base; `scale` 100 returns percent. */
export function ratio(
  value: number | null | undefined,
  base: number | null | undefined,
  decimals: number,
  scale = 1,
): number | null {
  if (value == null || base == null || base <= 0) return null;
  return roundHalfAway((value / base) * scale, decimals);
}
