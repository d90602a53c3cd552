/**
 * Whether the time is less than `durationMs` ago. A later one isn't recent: the clock was set back
 * since, and would have to catch up first.
 */
export function isRecent(time: number, durationMs: number, now: number): boolean {
  return time <= now && now - time < durationMs;
}
