/**
 * The header asks for states every 30 s. A server that hangs shows as stale then, instead of as it
 * last was, and its open calls don't take up the browser's few connections, which orders need.
 */
export const statusLimitMs = 30_000;
