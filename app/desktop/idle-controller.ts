/*
 * Keeps one state, active, pending or idle, that tells the page whether to pause its live display.
 * Window changes and power signals both lead to `scheduleIdle`, `forceIdle` or `setActive`, which
 * share a single timer. These pass their result to `change`, which replaces the state and pushes
 * it if it differs. Nothing is pushed on creation, so a page gets the initial state by asking for
 * `idle:get-state`. After `destroy` the controller can't be started again.
 */
import { isDeepStrictEqual } from 'node:util';
import { createLogger } from '../platform/logger';
import { MAX_TIMER_MS } from '../platform/max-timer';
import type { IdleControllerState } from '../shared/desktop-bridge';
import { safeIsoDate, toFiniteNumberOrNull } from '../shared/value-readers';
import type { DesktopHost, DesktopWindow, PowerSignal, WindowState } from './hosts/host';

export const DEFAULT_IDLE_TIMEOUT_MS = 600_000;

type IdleReason = NonNullable<IdleControllerState['reason']>;

export interface IdleControllerOptions {
  host: Pick<DesktopHost, 'handle' | 'onPowerSignal'>;
  /** Sends the state to the page. */
  push: (state: IdleControllerState) => void;
  /** Returns the time without anybody looking before display-only live data is paused. */
  readTimeoutMs: () => unknown;
  now?: () => number;
}

export type IdleController = ReturnType<typeof createIdleController>;

const logger = createLogger('Idle');

/** A positive whole number of milliseconds, else the fallback. */
function parseIdleTimeoutMs(value: unknown, fallback = DEFAULT_IDLE_TIMEOUT_MS): number {
  // `1500.9` becomes 1500. Unreadable values count as 0, and so does `0.5` once rounded down; both
  // then take the fallback.
  const timeoutMs = Math.floor(toFiniteNumberOrNull(value) ?? 0);
  return timeoutMs > 0 ? Math.min(timeoutMs, MAX_TIMER_MS) : fallback;
}

/** Notifies the page when it isn't visible to anybody, and after the computer has slept. */
export function createIdleController(options: IdleControllerOptions) {
  // The clock can be replaced, but the timer still runs on `setTimeout`.
  const { host, push, now = Date.now } = options;
  let state: IdleControllerState = {
    status: 'active',
    isUiDataSaverActive: false,
    reason: null,
    idleSince: null,
    pendingSince: null,
    timeoutMs: parseIdleTimeoutMs(options.readTimeoutMs()),
    wakeGeneration: 0,
    lastWakeAt: null,
  };
  let timer: NodeJS.Timeout | undefined;
  let stopWatching = (): void => {};
  let isDestroyed = false;

  function change(changed: Partial<IdleControllerState>): void {
    // Both timestamps are cleared unless the change sets one, so `idleSince` can't survive into an
    // active state. The wake fields carry over.
    const next = { ...state, idleSince: null, pendingSince: null, ...changed };
    if (isDeepStrictEqual(next, state)) return;
    state = next;
    try {
      // Pushes a copy, so a receiver can't alter the controller's state. The state is already
      // stored, so a failed push loses the message but not the change.
      push({ ...state });
    } catch (error) {
      logger.warn('Could not notify renderer:', error);
    }
  }

  const readClock = (): string | null => safeIsoDate(now());

  function scheduleIdle(reason: IdleReason): void {
    // Once idle, a further reason such as a lock changes nothing. While pending, it starts the
    // wait again from zero.
    if (isDestroyed || state.status === 'idle') return;
    clearTimeout(timer);
    // The user may have changed it.
    const timeoutMs = parseIdleTimeoutMs(options.readTimeoutMs());
    change({ status: 'pending', reason, pendingSince: readClock(), timeoutMs });
    timer = setTimeout(() => forceIdle(reason), timeoutMs);
  }

  function forceIdle(reason: IdleReason): void {
    if (isDestroyed) return;
    clearTimeout(timer);
    // A suspend replaces another idle reason, for example `minimized`, but a repeated one is
    // ignored.
    if (state.status === 'idle' && state.reason === reason) return;
    logger.info(`UI data saver active (${reason}).`);
    change({ status: 'idle', isUiDataSaverActive: true, reason, idleSince: readClock() });
  }

  function setActive({ recordWake = false } = {}): void {
    if (isDestroyed) return;
    clearTimeout(timer);
    const wasActive = state.status === 'active';
    // A wake is recorded even while active, because the page may hold data from before the sleep.
    if (wasActive && !recordWake) return;
    logger.info(wasActive ? 'Power resume detected.' : 'UI data saver inactive.');
    change({
      status: 'active',
      isUiDataSaverActive: false,
      reason: null,
      ...(recordWake ? { wakeGeneration: state.wakeGeneration + 1, lastWakeAt: readClock() } : {}),
    });
  }

  function followWindow(windowState: WindowState): void {
    // A closed window only cancels the wait: no state is pushed for it.
    if (windowState === 'shown') setActive();
    else if (windowState !== 'closed') scheduleIdle(windowState);
    else clearTimeout(timer);
  }

  const onPowerSignal: Record<PowerSignal, () => void> = {
    lock: () => scheduleIdle('locked'),
    unlock: () => setActive(),
    // Skips the wait, as timers don't run while the computer sleeps.
    suspend: () => forceIdle('suspended'),
    resume: () => setActive({ recordWake: true }),
  };
  const stopPowerSignals = host.onPowerSignal((signal) => onPowerSignal[signal]());
  const stopAnswering = host.handle('idle:get-state', () => ({ ...state }));

  return {
    /** Watches this window instead of the previous one. */
    attachWindow(window: DesktopWindow): void {
      // The old subscription ends first, so two windows can't steer the state at once. The new
      // window's present state is then applied directly, since it may already be hidden.
      stopWatching();
      stopWatching = window.onStateChange(followWindow);
      followWindow(window.state);
    },

    destroy(): void {
      // Set first, so that a late callback can't start a timer or push a state.
      isDestroyed = true;
      clearTimeout(timer);
      stopWatching();
      stopPowerSignals();
      stopAnswering();
    },
  };
}
