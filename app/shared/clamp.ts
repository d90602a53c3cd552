/** Limits a value to a range. `max` wins if the range is empty. */
export function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(value, min), max);
}
