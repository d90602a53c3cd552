/**
 * Timers for what strategies and their orders wait for. A browser holds back the timers of a hidden
 * tab for a minute and more, but not its live data: so each message runs those that are due.
 */
const timers = new Map<Timer, { run: () => void; dueAt: number }>();

export type Timer = ReturnType<typeof setTimeout>;

export function startTimer(run: () => void, delayMs: number): Timer {
  const timer = setTimeout(() => {
    timers.delete(timer);
    run();
  }, delayMs);
  timers.set(timer, { run, dueAt: performance.now() + delayMs });
  return timer;
}

export function stopTimer(timer: Timer | undefined): void {
  clearTimeout(timer);
  if (timer !== undefined) timers.delete(timer);
}

export function runOverdueTimers(): void {
  if (!document.hidden) return;
  for (const [timer, { run, dueAt }] of [...timers]) {
    // An earlier one may have stopped it.
    if (dueAt > performance.now() || !timers.has(timer)) continue;
    stopTimer(timer);
    run();
  }
}
