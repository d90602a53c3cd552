/**
 * The timeout of status polls, which the header sends every 30 s. A hung server then shows as
 * stale, and its pending requests don't use up the browser's few connections, which orders need.
 */
export const STATUS_TIMEOUT_MS = 30_000;
