/**
 * Runs in each page and frame of the app's window before the page's own code: creates the bridge
 * and watches what only the page can see, such as its visibility. Built into one file, whose source
 * the host wraps in a function that receives `settings`.
 */
import { createBridge, type BridgeReply } from './bridge-script';

export interface ChromiumPageSettings {
  /** Names of the function that sends to the host, and of the one that the host calls. */
  sendName: string;
  receiveName: string;
  origin: string;
  platform: string;
}

/** Visibility, focus and size of the page's window, and whether the screen is locked. */
export type WindowMessage =
  | { type: 'visibility'; isVisible: boolean }
  | { type: 'resize'; width: number; height: number }
  | { type: 'lock'; isLocked: boolean }
  | { type: 'lock-unknown'; reason: string };

export type PageMessage =
  | WindowMessage
  | { type: 'question'; id: number; channel: string; argument?: unknown }
  | { type: 'notice-click'; id: number };

export type HostMessage =
  | { type: 'reply'; id: number; reply: BridgeReply }
  | { type: 'push'; channel: string; payload: unknown }
  | { type: 'notice'; id: number; title: string; body: string; silent: boolean };

/** The part of the page's window used here, since desktop code has no DOM types. */
interface PageWindow extends EventTarget {
  top: unknown;
  location: { origin: string };
  document: EventTarget & { visibilityState: 'visible' | 'hidden' };
  outerWidth: number;
  outerHeight: number;
  Notification: new (title: string, options: { body: string; silent: boolean }) => EventTarget;
  IdleDetector: new () => EventTarget & {
    screenState: 'locked' | 'unlocked' | null;
    start(options: { threshold: number }): Promise<void>;
  };
}

declare const settings: ChromiumPageSettings;

/** The browser's minimum. Only the lock matters here, not the idle time. */
const IDLE_THRESHOLD_MS = 60_000;

const page = globalThis as unknown as PageWindow;
const globals = globalThis as unknown as Record<string, unknown>;
const sendText = globals[settings.sendName] as (text: string) => void;
// Removed before any page code runs, in every frame.
delete globals[settings.sendName];
if (page === page.top && page.location.origin === settings.origin) connect();

function send(message: PageMessage): void {
  sendText(JSON.stringify(message));
}

function connect(): void {
  const waiting = new Map<number, (reply: BridgeReply) => void>();
  let lastId = 0;
  let onPush: (channel: string, payload: unknown) => void = () => {};

  function receive(message: HostMessage): void {
    if (message.type === 'reply') {
      waiting.get(message.id)?.(message.reply);
      waiting.delete(message.id);
    } else if (message.type === 'push') {
      onPush(message.channel, message.payload);
    } else {
      const { id, title, ...options } = message;
      const notification = new page.Notification(title, options);
      notification.addEventListener('click', () => send({ type: 'notice-click', id }));
    }
  }
  Object.defineProperty(page, settings.receiveName, { value: receive });

  const bridge = createBridge(
    {
      ask: (channel, argument) =>
        new Promise((resolve) => {
          const id = ++lastId;
          waiting.set(id, resolve);
          send({ type: 'question', id, channel, argument });
        }),
      listen: (listener) => void (onPush = listener),
    },
    { platform: settings.platform, customTitleBar: false },
  );
  Object.assign(page, bridge);
  watchWindow();
  void watchLock();
}

function watchWindow(): void {
  page.document.addEventListener('visibilitychange', () => {
    send({ type: 'visibility', isVisible: page.document.visibilityState === 'visible' });
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  page.addEventListener('resize', () => {
    clearTimeout(timer);
    // When the user has finished resizing.
    timer = setTimeout(() => {
      send({ type: 'resize', width: page.outerWidth, height: page.outerHeight });
    }, 300);
  });
}

async function watchLock(): Promise<void> {
  try {
    const detector = new page.IdleDetector();
    let isLocked = false;
    detector.addEventListener('change', () => {
      if (isLocked === (detector.screenState === 'locked')) return;
      isLocked = !isLocked;
      send({ type: 'lock', isLocked });
    });
    await detector.start({ threshold: IDLE_THRESHOLD_MS });
  } catch (error) {
    send({ type: 'lock-unknown', reason: String(error) });
  }
}
