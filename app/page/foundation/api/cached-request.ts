interface SharedRequest<Reply> {
  promise: Promise<Reply>;
  /** Epoch milliseconds. An in-flight request never expires. */
  expiresAt: number;
}

export type RequestTable<Reply> = Map<string, SharedRequest<Reply>>;

/**
 * Shares one request among concurrent callers, and caches it for `ttlMs` after it settles. Errors
 * are cached too, so that many panels don't hammer a server in trouble.
 */
export function cachedRequest<Reply>(
  table: RequestTable<Reply>,
  key: string,
  ttlMs: number,
  start: () => Promise<Reply>,
): Promise<Reply> {
  const shared = table.get(key);
  if (shared && Date.now() < shared.expiresAt) return shared.promise;

  const promise = Promise.resolve().then(start);
  const request: SharedRequest<Reply> = { promise, expiresAt: Infinity };
  table.set(key, request);
  const settle = () => {
    request.expiresAt = Date.now() + ttlMs;
    setTimeout(() => {
      if (table.get(key) === request) table.delete(key);
    }, ttlMs);
  };
  promise.then(settle, settle);
  return promise;
}
