import { expect, test, vi } from 'vitest';
import { etToInstant } from '../../shared/market-time';
import { setDeployment } from '../storage/deployments';
import { savePythonStrategy } from '../storage/registry';
import { readRuntimeState } from '../storage/runtime-state';
import { ackSignal, listSignals } from '../storage/signals';
import {
  addBar,
  code,
  day,
  fill,
  getBars,
  instant,
  runner,
  setUpDay,
  tickAt,
} from './fixtures/soxl-day';
import { createPythonStrategyRunner } from './runner';

setUpDay();

test('after the clock was set back, old signals expire and new fills count', async () => {
  vi.setSystemTime(instant('11:00'));
  setDeployment('s', { ignoreOpenPosition: true });
  addBar('11:00', 100);
  const early = (await tickAt('11:01'))?.signals?.[0];
  ackSignal(early!.id, 'approved');
  day.bars = [];
  addBar('10:01', 100);
  const entry = (await tickAt('10:02'))?.signals?.[0];
  expect(entry).toMatchObject({ kind: 'entry' });
  fill(entry, 100);
  addBar('10:02', 110);
  const exit = (await tickAt('10:03'))?.signals?.[0];
  expect(exit).toMatchObject({ kind: 'exit', quantity: 100 });

  vi.setSystemTime(instant('10:02:30'));
  expect(listSignals({ status: 'pending' })).toEqual([exit]);
  vi.setSystemTime(instant('09:03'));
  expect(listSignals({ status: 'pending' })).toEqual([]);
});

test.each([
  ['nobody has answered', () => undefined],
  ['was reviewed but never sent', (id: string) => void ackSignal(id, 'approved')],
])('an exit that %s is signalled again, until it is dismissed', async (_, answer) => {
  vi.setSystemTime(instant('10:00'));
  setDeployment('s', {});
  addBar('10:00', 100);
  const entry = (await tickAt('10:01'))?.signals?.[0];
  ackSignal(entry!.id, 'approved');
  fill(entry, 100);
  // The strategy asks only at 110.
  const closes = [105, 110, 104, 103, 102, 101, 99, 98];
  const signals = [];
  for (const [index, close] of closes.entries()) {
    addBar(`10:0${index + 1}`, close);
    const [signal] = (await tickAt(`10:0${index + 2}`.replace('010', '10')))?.signals ?? [];
    signals.push(signal && `${signal.kind} @ ${signal.price}`);
    if (close === 110) answer(signal!.id);
    if (close === 102) ackSignal(signal!.id, 'dismissed');
  }
  const none = undefined;
  expect(signals).toEqual([none, 'exit @ 110', none, none, 'exit @ 102', none, none, none]);
});

test('skips ticks outside the session, within the cadence and on the same bar, but not at fire times', async () => {
  addBar('09:28', 1);
  expect(await tickAt('09:29:00')).toMatchObject({ skipped: 'outside-session' });
  savePythonStrategy({
    id: 's',
    code,
    params: { signal_times: ['09:29:30'], signal_grace_seconds: 5 },
  });
  expect(await tickAt('09:29:30')).toMatchObject({ evaluated: true });
  expect(await tickAt('09:30:00')).toMatchObject({ skipped: 'cadence' });
  expect(await tickAt('09:30:45')).toMatchObject({ skipped: 'same-bar' });
  addBar('09:30', 1);
  expect(await tickAt('09:31:00')).toMatchObject({ evaluated: true });

  setDeployment('s', { evaluateEverySecs: 300 });
  await tickAt('09:31:30');
  addBar('09:31', 1);
  expect(await tickAt('09:32:00')).toMatchObject({ skipped: 'cadence' });
});

/** The newest bar, the time of a tick, and whether it signals. Friday is New Year's Day. */
test.each([
  ['1 min', '2025-12-31 15:59', '2025-12-31 16:00', true],
  ['1 min', '2025-12-31 15:59', '2026-01-02 09:30', false],
  ['1 min', '2026-01-02 10:00', '2026-01-02 10:30', false],
  ['1 hour', '2026-01-02 15:30', '2026-01-02 16:00', true],
  ['1 hour', '2025-12-24 12:30', '2025-12-24 13:00', true],
  ['1 hour', '2025-12-24 12:30', '2025-12-24 13:15', false],
  ['1 day', '2025-12-31 09:30', '2025-12-31 16:00', false],
  ['1 day', '2025-12-31 09:30', '2026-01-01 10:00', false],
  ['1 day', '2025-12-31 09:30', '2026-01-02 09:30', true],
  ['1 day', '2025-12-30 09:30', '2026-01-02 09:30', false],
  ['1 week', '2025-12-29 09:30', '2026-01-02 09:30', false],
  ['1 week', '2025-12-29 09:30', '2026-01-05 11:00', true],
])(
  'a bar of %s from %s, seen at %s, leads to a signal: %s',
  async (barSize, date, now, signals) => {
    const [start, at] = [date, now].map((time) => etToInstant(time.slice(0, 10), time.slice(11))!);
    vi.setSystemTime(at!);
    setDeployment('s', { barSize });
    const price = { open: 100, high: 100, low: 100, close: 100 };
    day.bars = [{ date: new Date(start!).toISOString(), ...price, volume: 1 }];
    const [result] = await runner.tick();
    expect(result?.signals?.length ?? 0).toBe(Number(signals));
  },
);

test('ticks at the start, on clock boundaries and at fire times, until stopped', async () => {
  vi.useRealTimers().useFakeTimers({
    toFake: ['Date', 'setTimeout', 'clearTimeout'],
    now: instant('08:00:01'),
  });
  savePythonStrategy({
    id: 's',
    code,
    params: { signal_times: ['08:00:07'], signal_grace_seconds: 0 },
  });
  const seconds = new Set<number>();
  const noteTick = () => {
    seconds.add(new Date().getSeconds());
    return Promise.reject(new Error('The broker is away.'));
  };
  const scheduled = createPythonStrategyRunner({ getBars, getAccount: noteTick });
  scheduled.start();
  scheduled.start();
  for (let second = 1; second < 20; second += 1) {
    if (second === 12) scheduled.stop();
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect([...seconds]).toEqual([1, 5, 7, 10]);
  expect(readRuntimeState('s').lastTickAt).toContain('13:00:07');
});
