import type { DesktopBridge } from '../../shared/desktop-bridge';

const outsideProtocols = ['https:', 'http:', 'mailto:'];

/** Opens a web or mail link in the user's default application. Rejects any other URL. */
export async function openExternalLink(address: string): Promise<void> {
  const { protocol, href } = new URL(address);
  if (!outsideProtocols.includes(protocol)) {
    throw new Error(`Only web and mail addresses are opened, not ${protocol}`);
  }
  const { nimbrelShell } = window as Partial<DesktopBridge>;
  if (nimbrelShell) await nimbrelShell.openExternal(href);
  else window.open(href, '_blank', 'noopener,noreferrer');
}
