/** Alerts for trading signals: a sound per strategy, and desktop notifications. */
import type { DesktopBridge, DesktopNotificationRequest } from '../../shared/desktop-bridge';
import { readRecord, toMilliseconds } from '../../shared/value-readers';
import {
  absentFigure,
  formatAge,
  isFigure,
  roundHalfAwayFromZero,
  type Figure,
} from '../foundation/format';
import { readStored, writeStored } from '../foundation/store';

const preferencesKey = 'python_strategy_signal_sound_preferences_v1';

/** Dispatched on the window when a strategy's sound is switched on or off. */
export const signalSoundPreferencesChanged = 'python-strategy-signal-sound-preferences-changed';

/** The ids of the strategies whose signals play a sound. */
export function readSignalSoundPreferences(): Record<string, true> {
  const stored = readStored(preferencesKey);
  const switchedOn = Object.entries(readRecord(stored)).filter(
    (entry): entry is [string, true] => entry[1] === true,
  );
  return Object.fromEntries(switchedOn);
}

export function isSignalSoundEnabled(strategyId: string): boolean {
  return Object.hasOwn(readSignalSoundPreferences(), strategyId);
}

export function setSignalSoundEnabled(strategyId: string, enabled: boolean): void {
  if (!strategyId) return;
  const preferences = readSignalSoundPreferences();
  if (enabled) preferences[strategyId] = true;
  else delete preferences[strategyId];
  if (writeStored(preferencesKey, preferences)) {
    window.dispatchEvent(new Event(signalSoundPreferencesChanged));
  }
}

let sharedAudioContext: AudioContext | undefined;

/** Null if audio is unavailable. Suspended until the user has interacted with the page. */
export function getSharedAudioContext(): AudioContext | null {
  if (!('AudioContext' in globalThis)) return null;
  sharedAudioContext ??= new AudioContext();
  return sharedAudioContext;
}

/**
 * Resolves to whether a notification was shown: only in the desktop app, while no window has focus.
 */
export async function showDesktopNotification(
  notice: Required<DesktopNotificationRequest>,
): Promise<boolean> {
  const { nimbrelNotifications } = window as Partial<DesktopBridge>;
  try {
    return (await nimbrelNotifications?.show(notice))?.ok === true;
  } catch {
    return false;
  }
}

export function formatSignalPrice(price: Figure): string {
  return isFigure(price) ? roundHalfAwayFromZero(price).toFixed(2) : absentFigure;
}

/** Formats a signal's age: now, 5m, 2h. */
export function formatSignalAge(time: string, now = Date.now()): string {
  return formatAge(now - (toMilliseconds(time) ?? now));
}

/** Formats the remaining time as minutes and seconds: 1:01. */
export function formatSignalCountdown(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
