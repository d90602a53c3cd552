import { expect, onTestFinished, vi } from 'vitest';

/** Longer than any test runs, and the delay of no other timer. */
export const MANUAL_TIMEOUT_MS = 777_000;

/**
 * Lets a test decide when a timeout expires, so that it can't race the start of a process. Call it
 * first, and give `MANUAL_TIMEOUT_MS` to the code under test. All other timers run as usual.
 */
export function createManualTimeout() {
  const timers = vi.spyOn(globalThis, 'setTimeout');
  onTestFinished(() => timers.mockRestore());
  return {
    /** Waits until `isReady` no longer throws, then fires the timeouts that have been set. */
    async expireWhen(isReady: () => void): Promise<void> {
      await vi.waitFor(isReady);
      const due = timers.mock.calls.flatMap(([fire, delayMs], index) =>
        delayMs === MANUAL_TIMEOUT_MS
          ? [{ fire, timer: timers.mock.results[index]!.value as NodeJS.Timeout }]
          : [],
      );
      expect(due, 'timeouts to expire').not.toEqual([]);
      for (const { fire, timer } of due) {
        clearTimeout(timer);
        fire();
      }
    },
  };
}
