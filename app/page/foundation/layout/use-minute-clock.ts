import { useMemo, useSyncExternalStore } from 'react';

const MINUTE_MS = 60_000;
const CHECK_MS = 1_000;

const readMinute = () => Math.floor(Date.now() / MINUTE_MS) * MINUTE_MS;

/** Timers stand still while the computer sleeps, so one for the whole minute would come late. */
function follow(check: () => void): () => void {
  const timer = setInterval(check, CHECK_MS);
  // That of a hidden window runs rarely.
  document.addEventListener('visibilitychange', check);
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', check);
  };
}

/**
 * Returns the start of the current minute, for all that changes with the time. It is right within a second
 * after the computer has slept, and at once when the window is shown again.
 */
export function useMinuteClock(): Date {
  const minute = useSyncExternalStore(follow, readMinute);
  return useMemo(() => new Date(minute), [minute]);
}
