/*
 * Exercises the alert helpers through the index module: stored sound preferences, desktop
 * notifications, the shared audio context and the text formatters. Browser storage, the desktop
 * bridge and the clock value are controlled by the tests, and the hook below restores them so that
 * no case sees another's state.
 */
import { afterEach, expect, it, vi } from 'vitest';
import {
  formatSignalAge,
  formatSignalCountdown,
  formatSignalPrice,
  getSharedAudioContext,
  isSignalSoundEnabled,
  readSignalSoundPreferences,
  setSignalSoundEnabled,
  showDesktopNotification,
  signalSoundPreferencesChanged,
} from './index';

const key = 'python_strategy_signal_sound_preferences_v1';

afterEach(() => {
  localStorage.clear();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it('stores which strategies have sound on, and dispatches an event for each change', () => {
  const changed = vi.fn();
  window.addEventListener(signalSoundPreferencesChanged, changed);
  // Only a literal true counts as switched on, so "yes" is dropped on reading and is gone from
  // storage after the next write.
  localStorage.setItem(key, '{"one": true, "two": "yes"}');
  expect(readSignalSoundPreferences()).toEqual({ one: true });
  setSignalSoundEnabled('three', true);
  setSignalSoundEnabled('one', false);
  // An empty id returns before anything is written, which is why three calls lead to two events.
  setSignalSoundEnabled('', true);
  expect(localStorage.getItem(key)).toBe('{"three":true}');
  expect([isSignalSoundEnabled('three'), isSignalSoundEnabled('one')]).toEqual([true, false]);
  expect(changed).toHaveBeenCalledTimes(2);

  // Valid JSON of the wrong shape and broken JSON both count as no preferences. Asking for '0'
  // matters for the array, whose first index would otherwise pass as a strategy id.
  for (const unusable of ['[true]', 'null', '{']) {
    localStorage.setItem(key, unusable);
    expect(isSignalSoundEnabled('0')).toBe(false);
    setSignalSoundEnabled('one', true);
    expect(localStorage.getItem(key)).toBe('{"one":true}');
  }
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError');
  });
  // The loop above dispatched events too, so the count is reset before checking that a failed
  // write dispatches none.
  changed.mockClear();
  setSignalSoundEnabled('one', false);
  expect(changed).not.toHaveBeenCalled();
  window.removeEventListener(signalSoundPreferencesChanged, changed);
});

it('resolves to whether the desktop notification was shown', async () => {
  const notice = { title: 'AAPL', body: 'Entry', tag: 'signal-1', silent: true };
  // No bridge is on the window yet, so the optional call yields undefined and the result is false
  // instead of an exception.
  expect(await showDesktopNotification(notice)).toBe(false);
  const show = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal('nimbrelNotifications', { show });
  expect(await showDesktopNotification(notice)).toBe(true);
  expect(show).toHaveBeenCalledWith(notice);
  show.mockResolvedValueOnce({ ok: false });
  expect(await showDesktopNotification(notice)).toBe(false);
  show.mockRejectedValueOnce(new Error('closed'));
  expect(await showDesktopNotification(notice)).toBe(false);
});

it('shares one AudioContext', () => {
  expect(getSharedAudioContext()).toBeInstanceOf(AudioContext);
  expect(getSharedAudioContext()).toBe(getSharedAudioContext());
});

it('formats prices, ages and countdowns', () => {
  const now = Date.parse('2026-03-02T15:00:00Z');
  const age = (time: string) => formatSignalAge(time, now);
  // A future time, an age of 59 seconds and an unreadable time all give "now"; the last is treated
  // as having age zero.
  expect(['2026-03-02T15:01:00Z', '2026-03-02T14:59:01Z', 'soon'].map(age)).toEqual([
    'now',
    'now',
    'now',
  ]);
  // Ages are cut off, not rounded: 119 minutes is still 1h.
  expect(['2026-03-02T14:01:00Z', '2026-03-02T13:01:00Z'].map(age)).toEqual(['59m', '1h']);
  expect([61_000, -1, 3_600_000].map(formatSignalCountdown)).toEqual(['1:01', '0:00', '60:00']);
  expect([12.3, null, NaN].map(formatSignalPrice)).toEqual(['12.30', '—', '—']);
});
