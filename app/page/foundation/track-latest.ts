/**
 * Tells outdated replies apart. Call the returned function when a request starts, and when the user
 * changes what its reply would overwrite. Each call returns a function that tells whether it is
 * still the latest one, and `signal` isn't aborted.
 */
export function trackLatest(signal?: AbortSignal): () => () => boolean {
  let latest = 0;
  return () => {
    const call = ++latest;
    return () => call === latest && !signal?.aborted;
  };
}
