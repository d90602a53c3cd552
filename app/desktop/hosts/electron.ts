import type * as Electron from 'electron';
import { createBridgeHandlers } from './bridge-handlers';
import { createElectronUpdater } from './electron-updater';
import { openElectronWindow } from './electron-window';
import type { DesktopHost, PermissionRequest, PowerSignal } from './host';
import { RELAUNCH_EXIT_CODE } from './relaunch';

export interface ElectronHostOptions {
  userDataFolder: string;
  /** The built `electron-preload`. */
  preloadFile: string;
}

const APP_USER_MODEL_ID = 'com.nimbrel.desktop';

const powerEvents: Record<string, PowerSignal> = {
  'lock-screen': 'lock',
  'unlock-screen': 'unlock',
  suspend: 'suspend',
  resume: 'resume',
};

/** Writes the log also to a file, in the system's log folder. */
export async function loadElectronHost(options: ElectronHostOptions): Promise<DesktopHost> {
  const [electron, { default: log }] = await Promise.all([
    import('electron'),
    import('electron-log/main'),
  ]);
  const host = createElectronHost(electron, options);
  log.transports.console.format = '{text}';
  Object.assign(console, log.functions);
  return host;
}

/**
 * Must be created before Electron's first event-loop turn: parts of it have to be set before
 * Electron is ready.
 */
export function createElectronHost(
  { app, BrowserWindow, dialog, Notification, powerMonitor, session, shell }: typeof Electron,
  { userDataFolder, preloadFile }: ElectronHostOptions,
): DesktopHost {
  const bridge = createBridgeHandlers();
  /** Keeps a reference, because a garbage-collected notification loses its click. */
  const notices = new Set<Electron.Notification>();
  let isPermitted: (request: PermissionRequest) => boolean = () => false;

  app.setPath('userData', userDataFolder);
  // Strategies need their timers while the window is minimised.
  app.commandLine.appendSwitch('disable-background-timer-throttling');
  if (process.platform === 'win32') app.setAppUserModelId(APP_USER_MODEL_ID);
  function quit(exitCode: number): void {
    // A packaged app always exits with 0: only then is a waiting update installed, which may fix the
    // failure.
    if (exitCode !== 0 && !app.isPackaged) app.once('will-quit', () => app.exit(exitCode));
    app.quit();
  }

  // Without a listener, Electron would quit by itself.
  app.on('window-all-closed', () => {});

  return {
    capabilities: {
      livesWithoutWindow: process.platform === 'darwin',
      get notifications() {
        return Notification.isSupported();
      },
    },
    appVersion: app.getVersion(),
    isPackaged: app.isPackaged,
    userDataFolder,

    async ready() {
      await app.whenReady();
      session.defaultSession.setPermissionRequestHandler(
        (_contents, permission, answer, details) => {
          const { requestingUrl } = details;
          const mediaTypes = 'mediaTypes' in details ? (details.mediaTypes ?? []) : [];
          answer(isPermitted({ permission, mediaTypes, requestingUrl }));
        },
      );
    },
    onActivate: (listener) => void app.on('activate', listener),
    onLastWindowClosed: (listener) => void app.on('window-all-closed', listener),
    onQuit: (listener) => void app.on('before-quit', listener),
    quit: (exitCode = 0) => quit(exitCode),
    relaunch() {
      if (app.isPackaged) app.relaunch();
      quit(RELAUNCH_EXIT_CODE);
    },

    handle: bridge.handle,
    setPermissionRule: (rule) => void (isPermitted = rule),
    async openWindow(options) {
      return openElectronWindow(options, { BrowserWindow, preloadFile, answer: bridge.answer });
    },
    isFocused: async () => BrowserWindow.getFocusedWindow() !== null,

    openExternal: (address) => shell.openExternal(address),
    async openPath(file) {
      const complaint = await shell.openPath(file);
      if (complaint) throw new Error(complaint);
    },
    showErrorBox: async (title, text) => dialog.showErrorBox(title, text),
    async showWarningBox({ button, ...box }) {
      const options = { type: 'warning' as const, buttons: [button], defaultId: 0, ...box };
      // On macOS, a box of its own would stop the process, and with it the server, until a click.
      const [window] = process.platform === 'darwin' ? BrowserWindow.getAllWindows() : [];
      await (window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options));
    },
    async notify({ title, body, silent, onClick }) {
      const notice = new Notification({ title, body, silent });
      notices.add(notice);
      notice.on('close', () => notices.delete(notice));
      notice.on('click', () => {
        notices.delete(notice);
        onClick();
      });
      notice.show();
    },

    onPowerSignal(listener) {
      const monitor: NodeJS.EventEmitter = powerMonitor;
      const ends = Object.entries(powerEvents).map(([event, signal]) => {
        const onEvent = (): void => listener(signal);
        monitor.on(event, onEvent);
        return () => monitor.off(event, onEvent);
      });
      return () => ends.forEach((end) => end());
    },

    async loadUpdater() {
      const { default: electronUpdater } = await import('electron-updater');
      return createElectronUpdater(electronUpdater.autoUpdater);
    },
  };
}
