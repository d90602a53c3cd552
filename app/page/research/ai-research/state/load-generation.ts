/**
 * Detects outdated replies. Each call starts a new generation and returns a function that tells
 * whether it is still the current one, and `signal` isn't aborted.
 */
export function createLoadGeneration(signal: AbortSignal): () => () => boolean {
  let current = 0;
  return () => {
    const generation = ++current;
    return () => generation === current && !signal.aborted;
  };
}
