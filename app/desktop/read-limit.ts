import { LONGEST_TIMER_MS } from '../platform/longest-timer';

/** A time limit in milliseconds from the environment; what can't be one leaves `fallback`. */
export function readLimitMs(name: string, fallback: number): number {
  const limitMs = Number(process.env[name]);
  return limitMs > 0 ? Math.min(limitMs, LONGEST_TIMER_MS) : fallback;
}
