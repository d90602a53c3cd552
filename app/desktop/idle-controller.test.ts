import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createHostStandIn, StandInWindow } from '../../tests/helpers/desktop-host-stand-in';
import type { IdleControllerState } from '../shared/desktop-bridge';
import type { PowerSignal, WindowState } from './hosts/host';
import { createIdleController, DEFAULT_IDLE_TIMEOUT_MS } from './idle-controller';

const GRACE_MS = 60_000;

beforeEach(() => {
  // A fixed start time makes the timestamps in the expected states exact.
  vi.useFakeTimers({ now: Date.parse('2026-03-02T14:30:00Z') });
  vi.spyOn(console, 'info').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Takes any value, since the controller itself has to parse the setting.
 */
function start(timeoutMs: unknown = GRACE_MS) {
  const desktop = createHostStandIn();
  const pushes: IdleControllerState[] = [];
  const controller = createIdleController({
    host: desktop.host,
    push: (state) => void pushes.push(state),
    readTimeoutMs: () => timeoutMs,
  });
  // The window starts out shown, so attaching it pushes nothing and `pushes` begins empty.
  const window = new StandInWindow({} as StandInWindow['options']);
  controller.attachWindow(window);
  return {
    ...desktop,
    controller,
    window,
    pushes,
    getState: () => desktop.ask('idle:get-state') as Promise<IdleControllerState>,
  };
}

type Step = WindowState | PowerSignal | number;

/** Steps are window states, power events and elapsed milliseconds. */
test.each<[string, Step[], string[]]>([
  ['a short look elsewhere', ['minimized', GRACE_MS - 1, 'shown'], ['pending minimized', 'active']],
  [
    'out of sight for the whole grace',
    ['minimized', GRACE_MS, 'shown'],
    ['pending minimized', 'idle minimized', 'active'],
  ],
  [
    'a later reason begins the grace anew',
    ['hidden', GRACE_MS - 1, 'lock', GRACE_MS - 1, 'unlock'],
    ['pending hidden', 'pending locked', 'active'],
  ],
  ['idle keeps its reason', ['hidden', GRACE_MS, 'lock'], ['pending hidden', 'idle hidden']],
  [
    'sleep, from a minimised window',
    ['minimized', GRACE_MS, 'suspend', 'suspend', 'resume'],
    ['pending minimized', 'idle minimized', 'idle suspended', 'active after 1'],
  ],
  ['waking while in use', ['resume', 'resume'], ['active after 1', 'active after 2']],
  ['a closed window', ['hidden', 'closed', GRACE_MS], ['pending hidden']],
])('%s', async (_case, steps, expected) => {
  const { window, signalPower, pushes, getState } = start();
  for (const step of steps) {
    // The type and spelling of a step decide its route: a number advances the clock, a power
    // signal goes to the host, and anything else changes the window.
    if (typeof step === 'number') vi.advanceTimersByTime(step);
    else if (['lock', 'unlock', 'suspend', 'resume'].includes(step))
      signalPower(step as PowerSignal);
    else window.change(step as WindowState);
  }
  // Shortens a state to words. Empty parts vanish, so a `wakeGeneration` of 0 isn't shown, while
  // one wake reads `active after 1`. The expected lists therefore also prove that repeated
  // signals, such as the second `suspend`, push nothing.
  const actual = pushes.map(({ status, reason, wakeGeneration, isUiDataSaverActive }) => {
    expect(isUiDataSaverActive).toBe(status === 'idle');
    return [status, reason, wakeGeneration && `after ${wakeGeneration}`].filter(Boolean).join(' ');
  });
  expect(actual).toEqual(expected);
  // A request must give the same state as the last push, or the page would depend on which one it
  // used.
  expect(await getState()).toEqual(pushes.at(-1));
});

test('the timestamp of a state is when that state began', () => {
  const { window, signalPower, pushes } = start();
  window.change('hidden');
  vi.advanceTimersByTime(GRACE_MS);
  // The wake happens a minute after the start, at the moment idle began. Each state has its own
  // timestamp and clears those of the earlier ones.
  signalPower('resume');
  expect(pushes).toMatchObject([
    { pendingSince: '2026-03-02T14:30:00.000Z', idleSince: null, lastWakeAt: null },
    { pendingSince: null, idleSince: '2026-03-02T14:31:00.000Z', lastWakeAt: null },
    { pendingSince: null, idleSince: null, lastWakeAt: '2026-03-02T14:31:00.000Z' },
  ]);
});

test('watches only the newest window, and nothing after `stop`', async () => {
  const { controller, window, signalPower, pushes, getState } = start();
  const next = new StandInWindow({} as StandInWindow['options']);
  // Set before attaching: the controller must read the present state, as no change event follows.
  next.state = 'hidden';
  controller.attachWindow(next);
  // Would make the state active if the first window were still watched.
  window.change('shown');
  expect(await getState()).toMatchObject({ status: 'pending', reason: 'hidden' });
  controller.destroy();
  vi.advanceTimersByTime(GRACE_MS);
  next.change('shown');
  signalPower('suspend');
  // The single push is the pending state of the second window. The timer, window and power signal
  // after `destroy` add none.
  expect(pushes).toHaveLength(1);
  await expect(getState()).rejects.toThrow();
});

// Fractions are cut off, so `0.5` becomes 0 and counts as invalid, like negative or unreadable
// text.
test.each([
  ['1500.9', 1500],
  [' 2e3 ', 2000],
  ['', DEFAULT_IDLE_TIMEOUT_MS],
  ['abc', DEFAULT_IDLE_TIMEOUT_MS],
  ['-5', DEFAULT_IDLE_TIMEOUT_MS],
  ['0.5', DEFAULT_IDLE_TIMEOUT_MS],
  // Node's timers can't wait longer, and would fire immediately.
  ['9999999999', 2147483647],
])('an idle timeout of "%s" ms is read as %i', async (setting, expected) => {
  expect(await start(setting).getState()).toMatchObject({ timeoutMs: expected });
});
