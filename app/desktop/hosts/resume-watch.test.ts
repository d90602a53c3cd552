/*
 * Runs the watcher on fake timers, where the clock can be moved separately from the intervals.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { watchForResume } from './resume-watch';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('reports a resume once when the clock jumps ahead of the timers', () => {
  const onResume = vi.fn();
  const stop = watchForResume(onResume);
  vi.advanceTimersByTime(60_000);
  expect(onResume).not.toHaveBeenCalled();

  // Moves the clock without firing timers: the next look is an hour late, the following ones are
  // punctual again.
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(60_000);
  expect(onResume).toHaveBeenCalledOnce();

  stop();
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(60_000);
  expect(onResume).toHaveBeenCalledOnce();
});
