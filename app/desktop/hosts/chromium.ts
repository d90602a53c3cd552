import { readFileSync } from 'node:fs';
import { createLogger } from '../../platform/logger';
import { createBridgeHandlers } from './bridge-handlers';
import { ChromiumWindow } from './chromium-window';
import type { DesktopHost, PermissionRequest, PowerSignal } from './host';
import { RELAUNCH_EXIT_CODE } from './relaunch';
import { watchForResume } from './resume-watch';
import { showSystemBox } from './system-box';
import { openWithSystem } from './system-open';

export interface ChromiumHostOptions {
  executable: string;
  userDataFolder: string;
  appVersion: string;
  /** The built `chromium-page`. */
  pageScriptFile: string;
}

/** Runs the app in plain Node, with an installed Chromium as its window. */
export function createChromiumHost(options: ChromiumHostOptions): DesktopHost {
  const { executable, userDataFolder, appVersion, pageScriptFile } = options;
  const logger = createLogger('Window');
  const bridge = createBridgeHandlers();
  const windows = new Set<ChromiumWindow>();
  const lastWindowListeners = new Set<() => void>();
  const quitListeners = new Set<() => void>();
  const powerListeners = new Set<(signal: PowerSignal) => void>();
  let isPermitted: (request: PermissionRequest) => boolean = () => false;
  let isQuitting = false;

  function signalPower(signal: PowerSignal): void {
    for (const listener of [...powerListeners]) listener(signal);
  }
  watchForResume(() => signalPower('resume'));

  async function quit(exitCode: number): Promise<void> {
    if (isQuitting) return;
    isQuitting = true;
    for (const listener of quitListeners) listener();
    for (const window of windows) window.close();
    await Promise.all([...windows].map((window) => window.closed));
    process.exit(exitCode);
  }

  // Otherwise the window would stay open until the server has closed its connections.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => void quit(0));
  }

  return {
    capabilities: {
      livesWithoutWindow: false,
      notifications: true,
    },
    appVersion,
    isPackaged: false,
    userDataFolder,

    ready: () => Promise.resolve(),
    // Never emitted: starting the app again starts another process.
    onActivate: () => {},
    onLastWindowClosed: (listener) => void lastWindowListeners.add(listener),
    onQuit: (listener) => void quitListeners.add(listener),
    quit: (exitCode = 0) => void quit(exitCode),
    relaunch: () => void quit(RELAUNCH_EXIT_CODE),

    handle: bridge.handle,
    setPermissionRule: (rule) => void (isPermitted = rule),

    async openWindow(windowOptions) {
      const window = await ChromiumWindow.open(windowOptions, {
        executable,
        userDataFolder,
        pageScript: readFileSync(pageScriptFile, 'utf8'),
        isPermitted,
        answer: bridge.answer,
        onLock: (isLocked) => signalPower(isLocked ? 'lock' : 'unlock'),
        warn: logger.warn,
      });
      windows.add(window);
      void window.closed.then(() => {
        windows.delete(window);
        if (windows.size > 0 || isQuitting) return;
        for (const listener of lastWindowListeners) listener();
      });
      return window;
    },

    async isFocused() {
      const answers = [...windows].map((window) => window.isFocused());
      return (await Promise.all(answers)).includes(true);
    },

    openExternal: openWithSystem,
    openPath: openWithSystem,

    async showErrorBox(title, text) {
      try {
        await showSystemBox({ kind: 'error', title, text, button: 'Close' });
      } catch (error) {
        logger.error(`${title}\n${text}`);
        logger.warn('The box with this error could not be shown:', error);
      }
    },
    showWarningBox: ({ title, message, detail, button }) =>
      showSystemBox({ kind: 'warning', title, text: `${message}\n\n${detail}`, button }),

    async notify(notice) {
      const [window] = windows;
      if (!window) throw new Error('A notice needs an open window.');
      await window.notify(notice);
    },

    onPowerSignal(listener) {
      powerListeners.add(listener);
      return () => void powerListeners.delete(listener);
    },

    loadUpdater: () => Promise.reject(new Error('This app is updated with its source.')),
  };
}
