const LOOK_EVERY_MS = 5_000;
/** A timer this late was suspended with the system. A busy event loop never delays one as long. */
const SLEPT_MS = 20_000;

/** Detects a resume by the clock, for hosts without such an event. */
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
