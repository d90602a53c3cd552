import { resizeWindow, type PageTarget } from './browser-windows';
import type { DevToolsPage, DevToolsPipe } from './devtools-pipe';
import type { PageRules, PermissionRequest } from './host';

/** What a page may be granted, as the rule is asked for it and as Chromium calls it. */
const grantablePermissions = [
  { permission: 'media', mediaTypes: ['audio'], name: 'audioCapture' },
  { permission: 'media', mediaTypes: ['video'], name: 'videoCapture' },
];
/** For copying texts, for the notices of the desktop process, and to learn of a locked screen. */
const freePermissions = ['clipboardSanitizedWrite', 'notifications', 'idleDetection'];

export interface PageRulesOptions {
  devTools: DevToolsPipe;
  page: DevToolsPage;
  /** The page's target, which is also the name of its top frame. */
  targetId: string;
  rules: PageRules;
  isPermitted: (request: PermissionRequest) => boolean;
}

export async function applyPageRules(options: PageRulesOptions): Promise<void> {
  await Promise.all([grantPermissions(options), keepToOrigin(options), decideNewWindows(options)]);
}

/** Chromium can't ask at each request: what isn't granted beforehand is refused. */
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
      // The page may be gone before it learns this.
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
  /** Chromium tells first what the page asks for, then creates a window without an address. */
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
