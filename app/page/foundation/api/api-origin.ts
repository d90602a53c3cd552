import { buildSettings } from '../build-settings';

/** The port of the hot-reload dev server, which runs beside the API server. */
const developmentPagePort = '3020';
const apiServerPort = '5020';

type PageAddress = Pick<Location, 'protocol' | 'hostname' | 'port' | 'origin'>;

/** Returns the API's origin: the page's own server, unless the page build sets another. */
export function resolveApiOrigin(page: PageAddress | null, namedByBuild = ''): string {
  const named = namedByBuild.replace(/\/+$/, '').replace(/\/api$/, '');
  if (named) return named;
  if (!page) return `http://localhost:${apiServerPort}`;
  return page.port === developmentPagePort
    ? `${page.protocol}//${page.hostname}:${apiServerPort}`
    : page.origin;
}

export const apiOrigin = resolveApiOrigin(
  typeof window === 'undefined' ? null : window.location,
  buildSettings.apiAddress,
);
