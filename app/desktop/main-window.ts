import { readAuthConfig } from '../auth';
import { createLogger } from '../platform/logger';
import type { BridgePushes } from '../shared/desktop-bridge';
import { openExternalAddress } from './external-address';
import type { DesktopHost, DesktopWindow, PermissionRequest, WindowOptions } from './hosts/host';

const logger = createLogger('App');

const background = '#0f172a';
const signInPopup = { title: 'Sign in to Nimbrel', width: 520, height: 720, background };

/**
 * Whether it is the sign-in page of our own Firebase project. Anyone can publish other pages under
 * these domains.
 */
function isSignInAddress(address: string): boolean {
  if (address === 'about:blank') return true;
  if (!URL.canParse(address)) return false;
  const { origin, pathname } = new URL(address);
  const { projectId } = readAuthConfig();
  const domains = ['firebaseapp.com', 'web.app'];
  return (
    pathname.startsWith('/__/auth/') &&
    domains.some((domain) => origin === `https://${projectId}.${domain}`)
  );
}

/** The page may use the microphone, fullscreen and the clipboard, but never the camera. */
export function isPermitted(request: PermissionRequest, origin: string): boolean {
  const { permission, mediaTypes, requestingUrl } = request;
  if (!URL.canParse(requestingUrl) || new URL(requestingUrl).origin !== origin) return false;
  if (permission === 'media') return mediaTypes.every((type) => type === 'audio');
  return ['fullscreen', 'clipboard-sanitized-write'].includes(permission);
}

/** The window of the app's page. On macOS it can be closed and reopened while the app runs. */
export function createMainWindow(host: DesktopHost, origin: string) {
  let window: DesktopWindow | null = null;

  const options: WindowOptions = {
    title: 'Nimbrel',
    width: 1440,
    height: 960,
    minWidth: 1100,
    minHeight: 720,
    background,
    opening: ['darwin', 'win32'].includes(process.platform) ? 'maximized-when-painted' : 'at-once',
    // The page's header is 58 px high.
    macButtons: { x: 18, y: 21 },
    controlsOverlay: { height: 58, color: '#07090d', symbolColor: '#b3bac8' },
    page: {
      origin,
      popupFor: (address) => (isSignInAddress(address) ? signInPopup : null),
      onRefusedAddress(address) {
        openExternalAddress(host, address).catch((error: unknown) => {
          logger.warn('An address was not opened outside the app:', error);
        });
      },
    },
  };

  return {
    isOpen: (): boolean => window !== null && window.state !== 'closed',

    /** Opens an empty window for `load`. */
    async open(): Promise<DesktopWindow> {
      window = await host.openWindow(options);
      return window;
    },

    async load(): Promise<void> {
      await window?.load(`${origin}/`);
    },

    /** Dropped if the window is closed or its page doesn't listen yet. */
    push<Channel extends keyof BridgePushes>(channel: Channel, payload: BridgePushes[Channel]) {
      window?.push(channel, payload);
    },

    focus: (): void => window?.focus(),
  };
}

export type MainWindow = ReturnType<typeof createMainWindow>;
