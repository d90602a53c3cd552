/*
 * Checks that overdue timers run on demand in a hidden tab, while the native `setTimeout` is
 * replaced so that nothing fires by itself.
 */
import { expect, it, vi } from 'vitest';
import { runOverdueTimers, startTimer, stopTimer } from './timers';

it('a message runs the overdue timers of a hidden tab, and the next one those that they start', () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  // The browser holds back all of them.
  let count = 0;
  // Each call gets its own number, because the timers are kept in a map by their handle.
  const native = vi.spyOn(window, 'setTimeout').mockImplementation(() => ++count as never);
  const ran: string[] = [];
  startTimer(() => {
    ran.push('first');
    startTimer(() => ran.push('second'), 0);
  }, 0);
  startTimer(() => ran.push('later'), 60_000);
  stopTimer(startTimer(() => ran.push('stopped'), 0));
  runOverdueTimers();
  expect(ran).toEqual(['first']);
  runOverdueTimers();
  expect(ran).toEqual(['first', 'second']);
  native.mockRestore();
  hidden.mockRestore();
});
