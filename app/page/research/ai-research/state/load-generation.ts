/**
 * Orders the loads of one kind. Each call starts a new generation and returns whether that is still
 * the current one; none is once `signal` is aborted.
 */
export function createLoadGeneration(signal: AbortSignal): () => () => boolean {
  let current = 0;
  return () => {
    const generation = ++current;
    return () => generation === current && !signal.aborted;
  };
}
