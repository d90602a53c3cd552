import { resizeWindow, type PageTarget } from './browser-windows';
import type { DevToolsPage, DevToolsPipe } from './devtools-pipe';
import type { PageRules, PermissionRequest } from './host';

/** The permissions that `isPermitted` decides about, with Chromium's names. */
const grantablePermissions = [
  { permission: 'media', mediaTypes: ['audio'], name: 'audioCapture' },
  { permission: 'media', mediaTypes: ['video'], name: 'videoCapture' },
];
/** For copying text, notifications of the desktop process, and detecting a locked screen. */
const freePermissions = ['clipboardSanitizedWrite', 'notifications', 'idleDetection'];

export interface PageRulesOptions {
  devTools: DevToolsPipe;
  page: DevToolsPage;
  /** The page's target id, which is also the id of its top frame. */
  targetId: string;
  rules: PageRules;
  isPermitted: (request: PermissionRequest) => boolean;
}

export async function applyPageRules(options: PageRulesOptions): Promise<void> {
  await Promise.all([grantPermissions(options), keepToOrigin(options), decideNewWindows(options)]);
}

/** Chromium can't ask per request, so whatever isn't granted in advance is denied. */
function grantPermissions({ devTools, rules, isPermitted }: PageRulesOptions): Promise<unknown> {
  const requestingUrl = `${rules.origin}/`;
  const granted = grantablePermissions.filter(({ permission, mediaTypes }) =>
    isPermitted({ permission, mediaTypes, requestingUrl }),
  );
  return devTools.send('Browser.grantPermissions', {
    origin: rules.origin,
    permissions: [...granted.map(({ name }) => name), ...freePermissions],
  });
}

function keepToOrigin({ page, targetId, rules }: PageRulesOptions): Promise<unknown> {
  page.on<{ requestId: string; frameId: string; request: { url: string } }>(
    'Fetch.requestPaused',
    ({ requestId, frameId, request }) => {
      const isAllowed = frameId !== targetId || new URL(request.url).origin === rules.origin;
      // The page may have closed meanwhile.
      (isAllowed
        ? page.send('Fetch.continueRequest', { requestId })
        : page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      ).catch(() => {});
      if (!isAllowed) rules.onRefusedAddress(request.url);
    },
  );
  return page.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
}

async function decideNewWindows(options: PageRulesOptions): Promise<void> {
  const { devTools, page, targetId, rules } = options;
  /**
   * Chromium first reports what the page wants to open, then creates a window without an address.
   */
  let askedFor = '';
  page.on<{ url: string }>('Page.windowOpen', ({ url }) => (askedFor = url));
  devTools.on<{ targetInfo: PageTarget }>('Target.targetCreated', ({ targetInfo }) => {
    const address = targetInfo.url || askedFor;
    if (targetInfo.targetId === targetId || address.startsWith('devtools:')) return;
    const popup = rules.popupFor(address);
    // The user may have closed it meanwhile.
    (popup
      ? resizeWindow(devTools, targetInfo.targetId, popup)
      : devTools.send('Target.closeTarget', { targetId: targetInfo.targetId })
    ).catch(() => {});
    if (!popup) rules.onRefusedAddress(address);
  });
}
