import { createContext } from 'react';
import type { IdleControllerState } from '../../../shared/desktop-bridge';

/** Whether the user is idle. Times are ISO 8601 UTC. */
export interface IdleState {
  /** Pause the live data that only serves the screen. */
  isUiDataSaverActive: boolean;
  reason: IdleControllerState['reason'] | 'browser-hidden';
  idleSince: string | null;
  timeoutMs: number;
  /** Incremented each time the system wakes from sleep: earlier live data is then stale. */
  wakeGeneration: number;
  lastWakeAt: string | null;
}

export const defaultIdleTimeoutMs = 600_000;

export const defaultIdleState: IdleState = {
  isUiDataSaverActive: false,
  reason: null,
  idleSince: null,
  timeoutMs: defaultIdleTimeoutMs,
  wakeGeneration: 0,
  lastWakeAt: null,
};

export const IdleDataSaverContext = createContext(defaultIdleState);

/** Validates each field separately: the desktop process may be another version than the page. */
export function normalizeIdleState(raw: Partial<IdleControllerState>): IdleState {
  const { timeoutMs = 0, wakeGeneration = 0, lastWakeAt } = raw;
  return {
    isUiDataSaverActive: raw.isUiDataSaverActive === true,
    reason: raw.reason ?? null,
    idleSince: raw.idleSince ?? null,
    timeoutMs: Number.isFinite(timeoutMs) && timeoutMs > 0 ? timeoutMs : defaultIdleTimeoutMs,
    wakeGeneration:
      Number.isFinite(wakeGeneration) && wakeGeneration >= 0 ? Math.floor(wakeGeneration) : 0,
    lastWakeAt: typeof lastWakeAt === 'string' ? lastWakeAt : null,
  };
}
