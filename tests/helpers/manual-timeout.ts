import { expect, onTestFinished, vi } from 'vitest';

/** Longer than any test, and not the delay of any other timer. */
export const MANUAL_TIMEOUT_MS = 777_000;

/**
 * Lets a test trigger a timeout, so that it can't race the start of a process. Call it first, and
 * pass `MANUAL_TIMEOUT_MS` to the tested code. Other timers run normally.
 */
export function createManualTimeout() {
  const timers = vi.spyOn(globalThis, 'setTimeout');
  onTestFinished(() => timers.mockRestore());
  return {
    /** Waits until `isReady` no longer throws, then fires the pending manual timeouts. */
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
