import type { IncomingHttpHeaders } from 'node:http';

/**
 * True for a browser's request on behalf of a page that isn't ours. Images and scripts send no
 * `Origin`; `Sec-Fetch-Site` identifies them (another local port counts as "same-site", and a
 * prefetch that any page can ask for as "none"). Local programs send neither header.
 */
export function isFromForeignPage(
  { origin, 'sec-fetch-site': site }: IncomingHttpHeaders,
  isAllowedOrigin: (origin: string) => boolean,
): boolean {
  if (origin !== undefined) return !isAllowedOrigin(origin);
  return site !== undefined && site !== 'same-origin';
}
