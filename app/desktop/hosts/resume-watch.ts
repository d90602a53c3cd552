const LOOK_EVERY_MS = 5_000;
/** A timer this late slept with the system. A busy event loop is never that late. */
const SLEPT_MS = 20_000;

/** Tells a resume of the system by the clock, for hosts that get no signal of it. */
export function watchForResume(onResume: () => void, now: () => number = Date.now): () => void {
  let lookedAt = now();
  const timer = setInterval(() => {
    const lateMs = now() - lookedAt - LOOK_EVERY_MS;
    lookedAt = now();
    if (lateMs > SLEPT_MS) onResume();
  }, LOOK_EVERY_MS);
  timer.unref();
  return () => clearInterval(timer);
}
