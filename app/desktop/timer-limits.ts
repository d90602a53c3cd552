/** A longer timer would fire at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** A time limit in milliseconds from the environment; what can't be one leaves `fallback`. */
export function readLimitMs(name: string, fallback: number): number {
  const limitMs = Number(process.env[name]);
  return limitMs > 0 ? Math.min(limitMs, LONGEST_TIMER_MS) : fallback;
}
