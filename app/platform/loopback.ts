/**
 * True when a `Host` header names this computer. A web site can point its own name at the loopback
 * address: its pages then reach the server as if it were theirs, and only this header tells.
 */
export function namesLoopbackHost(host: string | undefined): boolean {
  return /^(127\.0\.0\.1|localhost)(:\d+)?$/i.test(host ?? '');
}
