/** The parts of a browser that the page's code touches while it draws nothing. */
import { setMaxListeners } from 'node:events';
import type { ClockGlobals } from '../world/clock';
import type { DayFetch } from '../world/fetch';

class Node extends EventTarget {
  nodeType = 1;
  style = { setProperty() {} };
  dataset = {};
  ownerDocument: unknown = null;
  setAttribute(): void {}
}

function createDocument() {
  const document = Object.assign(new Node(), {
    documentElement: new Node(),
    getElementById: () => null,
    createElement: () => Object.assign(new Node(), { ownerDocument: document }),
    hasFocus: () => true,
  });
  return document;
}

/** The storage that all windows share. Each hears of the others' changes. */
class SharedStorage {
  private readonly texts = new Map<string, string>();
  private readonly windows = new Map<EventTarget, (run: () => void) => void>();

  /** What earlier visits have left. */
  write(key: string, text: string): void {
    this.texts.set(key, text);
  }

  /** `later` runs something soon, in the window. */
  openFor(window: EventTarget, later: (run: () => void) => void) {
    this.windows.set(window, later);
    const change = (key: string, newValue: string | null) => {
      if ((this.texts.get(key) ?? null) === newValue) return;
      if (newValue === null) this.texts.delete(key);
      else this.texts.set(key, newValue);
      for (const [other, laterThere] of this.windows) {
        if (other === window) continue;
        const event = Object.assign(new Event('storage'), { key, newValue });
        laterThere(() => other.dispatchEvent(event));
      }
    };
    const { texts } = this;
    const functions = {
      getItem: (key: string) => texts.get(key) ?? null,
      setItem: (key: string, text: unknown) => change(key, String(text)),
      removeItem: (key: string) => change(key, null),
    };
    // `Object.keys` lists the stored keys.
    return new Proxy(functions, {
      ownKeys: () => [...texts.keys()],
      getOwnPropertyDescriptor: (_target, key) =>
        texts.has(String(key)) ? { enumerable: true, configurable: true } : undefined,
    });
  }

  closeFor(window: EventTarget): void {
    this.windows.delete(window);
  }
}

interface Claim {
  name: string;
  window: EventTarget;
  start: () => void;
}

/** The locks that all windows share. A closed window gives its locks back. */
class SharedLocks {
  /** The first of each name has the lock, the others wait for it. */
  private claims: Claim[] = [];

  openFor(window: EventTarget) {
    return {
      request: async (
        name: string,
        { ifAvailable = false }: { ifAvailable?: boolean },
        run: (lock: object | null) => Promise<unknown>,
      ) => {
        const isFree = this.claims.every((claim) => claim.name !== name);
        if (!isFree && ifAvailable) return run(null);
        const claim: Claim = { name, window, start: () => undefined };
        this.claims.push(claim);
        if (!isFree) await new Promise<void>((start) => Object.assign(claim, { start }));
        return run({ name }).finally(() => this.remove((one) => one === claim));
      },
    };
  }

  closeFor(window: EventTarget): void {
    this.remove((claim) => claim.window === window);
  }

  private remove(isGone: (claim: Claim) => boolean): void {
    this.claims = this.claims.filter((claim) => !isGone(claim));
    for (const name of new Set(this.claims.map((claim) => claim.name)))
      this.claims.find((claim) => claim.name === name)?.start();
  }
}

class SilentChannel extends EventTarget {
  postMessage(): void {}
}

/** What all windows of one browser share. Strategies run in the app's own one only. */
export class Browser {
  constructor(readonly isOwn = false) {}
  readonly storage = new SharedStorage();
  readonly locks = new SharedLocks();
}

export interface BrowserParts {
  time: ClockGlobals;
  browser: Browser;
  fetch: DayFetch;
  openSocket: () => unknown;
  alert: (text: string) => void;
}

/** The global object of one window. */
export function createBrowserWindow(parts: BrowserParts): EventTarget & Record<string, unknown> {
  const { time, browser, ...others } = parts;
  const { isOwn, storage, locks } = browser;
  const window = new EventTarget() as EventTarget & Record<string, unknown>;
  // Node warns from the eleventh listener on.
  setMaxListeners(0, window);
  return Object.assign(window, time, others, {
    window,
    self: window,
    globalThis: window,
    document: createDocument(),
    nimbrelShell: isOwn ? { runsServer: async () => true } : undefined,
    // React reports what has crashed the page.
    reportError: (error: Error) => void Promise.reject(error),
    HTMLIFrameElement: class {},
    // Node's would keep the process and all its windows alive. Only sounds need it.
    BroadcastChannel: SilentChannel,
    location: new URL('http://127.0.0.1:5020/'),
    navigator: { locks: locks.openFor(window) },
    localStorage: storage.openFor(window, (run) => void time.setTimeout(run, 1)),
    sessionStorage: new SharedStorage().openFor(window, () => undefined),
  });
}
