/*
 * Tests the check that pings the API before live prices are requested, against the real connection
 * state but with a fake sender, port search and clock. State and preflight point at each other: an
 * error recorded in the state reaches `noteLoss`, and a finished check writes its result back to
 * the state. Both are rebuilt before each test, while the mocks are shared and only cleared. Time
 * passes only when a test moves `now`; a cached result lasts 5,000 ms here.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { SendIbServiceCommand } from './commands';
import { createIbPreflight, type IbPreflight } from './preflight';
import { createIbConnectionState, type IbConnectionState } from './state';

let now: number;
let answer: () => Promise<object>;
let ib: IbConnectionState;
let preflight: IbPreflight;
/**
 * Looks up `answer` at call time, so a test can swap the reply between two checks. Clearing the
 * mocks keeps this implementation.
 */
const send = vi.fn(() => answer());
const findPort = vi.fn();
/** Called when the connection comes or goes. */
const onChange = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubEnv('IB_PORT', '7497');
  now = 0;
  answer = async () => ({ success: true, connected: true });
  ib = createIbConnectionState({
    // `preflight` is assigned further down. That works because this runs only when an error is
    // recorded, not during construction.
    onError: () => preflight.noteLoss(),
    onRestored: onChange,
    now: () => now,
  });
  preflight = createIbPreflight({
    ib,
    send: send as unknown as SendIbServiceCommand,
    findPort,
    onLost: onChange,
    now: () => now,
  });
});

test('shares one ping among many subscriptions, and caches its result or a known loss', async () => {
  // The second call starts while the first ping is under way, so it gets the same running promise.
  expect(await Promise.all([preflight.check(), preflight.check()])).toEqual([true, true]);
  expect(send).toHaveBeenCalledExactlyOnceWith('ping', {}, 18_000);
  now = 4_999;
  expect(await preflight.check()).toBe(true);
  // Reaches `noteLoss`, which replaces the cached success with a loss stamped 4,999. It holds at
  // 9,998 (age 4,999) and expires at 9,999 (age 5,000), when the next check pings again.
  ib.setError('not connected');
  now += 4_999;
  expect(await preflight.check()).toBe(false);
  expect(send).toHaveBeenCalledTimes(1);
  now += 1;
  expect(await preflight.check()).toBe(true);
  expect(ib.getStatus().available).toBe(true);
});

const refuse = async () => ({ success: false, error: 'Not connected to IB Gateway.' });
test.each([
  ['a refusal', refuse, 'Not connected to IB Gateway.'],
  [
    'no connection',
    async () => ({ success: true, connected: false }),
    'IB service ping did not report an active connection.',
  ],
  ['no answer', () => Promise.reject(new Error('timed out')), 'timed out'],
])('%s counts as a lost connection', async (_, given, error) => {
  answer = given;
  expect(await preflight.check()).toBe(false);
  expect(ib.getStatus()).toMatchObject({ blocked: true, error });
});

test('searches for a port if none is set, and doesn’t ping without one', async () => {
  vi.stubEnv('IB_PORT', '');
  expect(await preflight.check()).toBe(false);
  expect(ib.getStatus().error).toBe('IB_PORT is required for IB market data.');
  expect(send).not.toHaveBeenCalled();
  // The failed search was cached as a loss at 0, so the next check must come 5,000 ms later to try
  // again.
  now = 5_000;
  // The port is passed on through the environment, not the return value: `ping` tests the setting
  // again after the search.
  findPort.mockImplementation(async () => vi.stubEnv('IB_PORT', '7497'));
  expect(await preflight.check()).toBe(true);
});

test('reselects the live provider only when the connection comes or goes', async () => {
  // Moves past the cached result so that a real ping is sent, and counts only the changes reported
  // by this one check.
  const checkLater = async () => {
    now += 5_000;
    onChange.mockClear();
    await preflight.check();
    return onChange.mock.calls.length;
  };
  expect(await checkLater()).toBe(0);
  answer = refuse;
  // The first refusal finds the state unblocked and calls `onLost`. The second finds it already
  // blocked and stays quiet.
  expect([await checkLater(), await checkLater()]).toEqual([1, 0]);
  answer = async () => ({ success: true, connected: true });
  expect([await checkLater(), await checkLater()]).toEqual([1, 0]);
  // The account was read again after an outage.
  ib.setError('peer closed connection');
  ib.clearError();
  expect(onChange).toHaveBeenCalledOnce();
  expect(await checkLater()).toBe(0);
});

test('ignores a ping that was sent before a reset', async () => {
  let fail: (reason: Error) => void = () => undefined;
  // With a port set, `check` reaches `send` synchronously, so `fail` is assigned before `answer`
  // is replaced below.
  answer = () => new Promise((_, reject) => (fail = reject));
  const old = preflight.check();
  // Raises the connection counter and drops the running promise, so the next check sends its own
  // ping instead of joining the old one.
  preflight.forget();
  answer = async () => ({ success: true, connected: true });
  const next = preflight.check();
  fail(new Error('IB connection settings changed in Settings.'));
  // The old check still tells its caller false, but its counter no longer matches, so it leaves
  // the state and the cache alone.
  expect(await Promise.all([old, next])).toEqual([false, true]);
  expect(ib.getStatus().available).toBe(true);
  expect(await preflight.check()).toBe(true);
  expect(send).toHaveBeenCalledTimes(2);
});
