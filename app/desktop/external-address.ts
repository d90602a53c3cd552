import type { DesktopHost } from './hosts/host';

const allowedProtocols = ['http:', 'https:', 'mailto:'];

/** Hands an address of the page to the browser or the mail program. Others could start a program. */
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
