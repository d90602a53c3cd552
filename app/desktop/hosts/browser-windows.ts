/** DevTools calls about windows, each identified by its page's target. */
import type { DevToolsPipe } from './devtools-pipe';

export interface PageTarget {
  targetId: string;
  url: string;
}

interface BrowserWindow {
  windowId: number;
  bounds: { windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen' };
}

const onlyPages = [{ type: 'page' }];

/** From then on, "Target.targetCreated" reports every window. */
export function findFirstPage(devTools: DevToolsPipe): Promise<string> {
  return new Promise((resolve, reject) => {
    devTools.on<{ targetInfo: PageTarget }>('Target.targetCreated', ({ targetInfo }) =>
      resolve(targetInfo.targetId),
    );
    devTools.send('Target.setDiscoverTargets', { discover: true, filter: onlyPages }).catch(reject);
  });
}

export async function isMinimized(devTools: DevToolsPipe, targetId: string): Promise<boolean> {
  const { bounds } = await getWindow(devTools, targetId);
  return bounds.windowState === 'minimized';
}

export async function resizeWindow(
  devTools: DevToolsPipe,
  targetId: string,
  { width, height }: { width: number; height: number },
): Promise<void> {
  const { windowId } = await getWindow(devTools, targetId);
  await devTools.send('Browser.setWindowBounds', { windowId, bounds: { width, height } });
}

export async function hasFocusedWindow(devTools: DevToolsPipe): Promise<boolean> {
  const { targetInfos } = await devTools.send<{ targetInfos: PageTarget[] }>('Target.getTargets', {
    filter: onlyPages,
  });
  const answers = targetInfos.map(async ({ targetId }) => {
    const page = await devTools.attach(targetId);
    const { result } = await page.send<{ result: { value: unknown } }>('Runtime.evaluate', {
      expression: 'document.hasFocus()',
    });
    await page.detach();
    return result.value === true;
  });
  return (await Promise.all(answers)).includes(true);
}

function getWindow(devTools: DevToolsPipe, targetId: string): Promise<BrowserWindow> {
  return devTools.send('Browser.getWindowForTarget', { targetId });
}
