/** Durations and sizes are reported in buckets, never exactly. */

export function durationBucket(ms: number): string {
  if (!Number.isFinite(ms) || ms < 0) return 'unknown';
  // An upper bound belongs to the next bucket: 250 ms gives `250ms_1s`.
  if (ms < 250) return 'lt_250ms';
  if (ms < 1_000) return '250ms_1s';
  if (ms < 3_000) return '1s_3s';
  return ms < 10_000 ? '3s_10s' : 'gte_10s';
}

export function statusCodeBucket(status: number | null): string {
  // Null, for no response, and 0 both end here.
  if (!status) return 'unknown';
  if (status < 300) return '2xx';
  if (status < 400) return '3xx';
  return status < 500 ? '4xx' : '5xx';
}
