import type { DesktopHost } from './hosts/host';

const allowedProtocols = ['http:', 'https:', 'mailto:'];

/**
 * Opens a link in the browser or mail program. Other schemes could start a program, so they are
 * rejected.
 */
export async function openExternalAddress(
  host: Pick<DesktopHost, 'openExternal'>,
  address: unknown,
): Promise<true> {
  if (typeof address !== 'string' || !address) throw new Error('External URL is required.');
  const { protocol, href } = new URL(address);
  if (!allowedProtocols.includes(protocol)) {
    throw new Error(`Unsupported external URL protocol: ${protocol}`);
  }
  await host.openExternal(href);
  return true;
}
