/**
 * Rounds what strategies see and compare. Halves go away from zero, judged by the exact binary
 * value, as when a number is written with fixed decimals. Null for what isn't a finite number.
 */
export function roundHalfAway(value: number | null | undefined, decimals = 4): number | null {
  if (typeof value !== 'number' || !Number.isFinite(value)) return null;
  if (!(decimals >= 0 && decimals <= 100)) return null;
  // Adding 0 makes a negative zero an ordinary one.
  return Number(value.toFixed(decimals)) + 0;
}

/** How far a value lies from its base, in percent. */
export function percentDistance(
  value: number | null | undefined,
  base: number | null | undefined,
  decimals = 2,
): number | null {
  if (value == null || !base) return null;
  return roundHalfAway(((value - base) / base) * 100, decimals);
}

/** One figure as a multiple of another, or in percent of it with a scale of 100. */
export function ratio(
  value: number | null | undefined,
  base: number | null | undefined,
  decimals: number,
  scale = 1,
): number | null {
  if (value == null || base == null || base <= 0) return null;
  return roundHalfAway((value / base) * scale, decimals);
}
