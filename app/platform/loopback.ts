/**
 * True when a `Host` header names this computer. Guards against DNS rebinding, where a web site
 * points its own name at the loopback address and only this header gives it away.
 */
export function namesLoopbackHost(host: string | undefined): boolean {
  return /^(127\.0\.0\.1|localhost)(:\d+)?$/i.test(host ?? '');
}
