/** A fake `electron` module with both ends of its messages. */
import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { runInNewContext } from 'node:vm';
import type * as Electron from 'electron';

type Handler = (event: unknown, ...args: unknown[]) => unknown;

const preloadFile = path.resolve(
  import.meta.dirname,
  '../../app/dist/desktop/electron-preload.cjs',
);

class StandInContents extends EventEmitter {
  readonly handlers = new Map<string, Handler>();
  readonly ipc = {
    handle: (channel: string, handler: Handler) => void this.handlers.set(channel, handler),
  };
  decideNewWindow!: (details: { url: string }) => Electron.WindowOpenHandlerResponse;
  /** Receives messages to the page. */
  readonly page = new EventEmitter();

  setWindowOpenHandler(decide: StandInContents['decideNewWindow']): void {
    this.decideNewWindow = decide;
  }

  send(channel: string, ...args: unknown[]): void {
    this.page.emit(channel, {}, ...structuredClone<unknown[]>(args));
  }
}

export class StandInWindow extends EventEmitter {
  readonly webContents = new StandInContents();
  isMaximized = false;
  hasFocus = false;
  #state: 'minimized' | 'hidden' | 'shown' | 'destroyed';

  constructor(readonly options: Electron.BrowserWindowConstructorOptions) {
    super();
    this.#state = options.show === false ? 'hidden' : 'shown';
  }

  isDestroyed = () => this.#state === 'destroyed';
  isMinimized = () => this.#state === 'minimized';
  isVisible = () => this.#state === 'shown';
  maximize = () => void (this.isMaximized = true);
  focus = () => void (this.hasFocus = true);
  minimize = () => this.#change('minimized', 'minimize');
  restore = () => this.#change('shown', 'restore');
  hide = () => this.#change('hidden', 'hide');
  show = () => this.#change('shown', 'show');
  close = () => this.#change('destroyed', 'closed');

  #change(state: 'minimized' | 'hidden' | 'shown' | 'destroyed', event: string): void {
    this.#state = state;
    this.emit(event);
  }

  /** Loads a page: runs the preload script like Electron and returns the page's bridge objects. */
  openPage(address: string, frame: { parent: unknown } = { parent: null }) {
    const { origin } = new URL(address);
    const { handlers, page } = this.webContents;
    const exposed: Record<string, unknown> = {};
    const electron = {
      contextBridge: {
        exposeInMainWorld: (name: string, object: unknown) => void (exposed[name] = object),
      },
      ipcRenderer: {
        invoke: async (channel: string, ...args: unknown[]) =>
          handlers.get(channel)!({ senderFrame: { ...frame, origin } }, ...args),
        on: (channel: string, listener: (...args: unknown[]) => void) => page.on(channel, listener),
      },
    };
    runInNewContext(readFileSync(preloadFile, 'utf8'), {
      require: (name: string) => (name === 'electron' ? electron : undefined),
      process: {
        argv: ['electron', ...(this.options.webPreferences?.additionalArguments ?? [])],
        platform: process.platform,
      },
      location: { origin },
    });
    return { exposed, electron };
  }
}

type PermissionHandler = (
  contents: null,
  permission: string,
  answer: (isGranted: boolean) => void,
  details: object,
) => void;

export function createElectronStandIn({ isPackaged = false } = {}) {
  const windows: StandInWindow[] = [];
  const notices: (EventEmitter & { options: object })[] = [];
  let answerPermission: PermissionHandler | undefined;

  const app = Object.assign(new EventEmitter(), {
    isPackaged,
    folders: new Map<string, string>(),
    ends: [] as unknown[],
    setPath: (name: string, folder: string) => void app.folders.set(name, folder),
    setAppUserModelId: () => undefined,
    commandLine: { appendSwitch: () => undefined },
    getVersion: () => '1.2.3',
    whenReady: async () => undefined,
    relaunch: () => void app.ends.push('relaunch'),
    exit: (code: number) => void app.ends.push(code),
    quit() {
      app.emit('before-quit');
      app.emit('will-quit');
      app.ends.push('quit');
    },
  });
  class BrowserWindow extends StandInWindow {
    static getFocusedWindow = () => windows.find(({ hasFocus }) => hasFocus) ?? null;
    constructor(options: Electron.BrowserWindowConstructorOptions) {
      super(options);
      windows.push(this);
    }
  }
  class Notification extends EventEmitter {
    static isSupported = () => true;
    constructor(readonly options: object) {
      super();
    }
    show = () => void notices.push(this);
  }
  const powerMonitor = new EventEmitter();
  const shell = {
    openExternal: async () => undefined,
    openPath: async (file: string) => (file.includes('missing') ? 'No such file' : ''),
  };
  const defaultSession = {
    setPermissionRequestHandler: (handler: PermissionHandler) => (answerPermission = handler),
  };

  return {
    module: {
      app,
      BrowserWindow,
      Notification,
      powerMonitor,
      shell,
      session: { defaultSession },
    } as unknown as typeof Electron,
    app,
    windows,
    notices,
    powerMonitor,
    askPermission: (permission: string, details: object) =>
      new Promise<boolean>((resolve) => answerPermission!(null, permission, resolve, details)),
  };
}
