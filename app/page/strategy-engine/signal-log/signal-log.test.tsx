/*
 * Mounts the signal log hook in a detached element and checks it through two views: the value of
 * its latest render, kept in `log`, and what it left in localStorage. Changes go through `act`,
 * which flushes rendering and effects synchronously, so the next line can already read both. The
 * date is frozen and moved by hand, since it decides the storage key, the displayed time and the
 * end of price tracking.
 */
import { useEffect } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { useSignalLog } from './use-signal-log';

beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  localStorage.clear();
});

describe('the signal log', () => {
  type Log = ReturnType<typeof useSignalLog>;
  const prefix = 'signals_';
  let log: Log;
  let root: Root;

  // Hands the hook's result out after every render. The effect has no dependency list, so `log` is
  // replaced each time and never keeps the lookups of an earlier render.
  function Reader({ onLog }: { onLog: (log: Log) => void }) {
    const current = useSignalLog({ storagePrefix: prefix });
    useEffect(() => {
      onLog(current);
    });
    return null;
  }
  function open() {
    root = createRoot(document.createElement('div'));
    flushSync(() => root.render(<Reader onLog={(current) => (log = current)} />));
  }
  const act = <Result,>(change: () => Result): Result => flushSync(change);
  const stored = (date: string) =>
    JSON.parse(localStorage.getItem(prefix + date) ?? 'null') as unknown;

  // Only `Date` is faked, so the timers that React may use keep running. 20:00 UTC on this day is
  // 15:00 Eastern Time, hence the expected `15:00:00`.
  beforeEach(() => vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-05T20:00:00Z') }));
  afterEach(() => root.unmount());

  it('survives a reload until the next day, and keeps the keys of others', () => {
    localStorage.setItem(`${prefix}2026-03-04`, '[]');
    localStorage.setItem('other_2026-03-04', '1');
    open();
    act(() => log.addSignal('AAPL', 'NEUTRAL', 'STRATEGY_ALERT', { summary: 'One.' }));
    root.unmount();
    open();
    expect(log.signals).toMatchObject([{ symbol: 'AAPL', timeStr: '15:00:00', summary: 'One.' }]);
    // Mounting removed the previous day's key, but only among those with the prefix.
    expect(Object.keys(localStorage).sort()).toEqual(['other_2026-03-04', `${prefix}2026-03-05`]);

    vi.setSystemTime('2026-03-06T20:00:00Z');
    act(() => log.addSignal('MSFT', 'LONG', 'STRATEGY_SIGNAL'));
    // The page stayed open over midnight, so the list in memory goes on and both signals are
    // written under the new date.
    expect(stored('2026-03-06')).toHaveLength(2);
  });

  it('keeps the 20 newest signals, without duplicates', () => {
    // Broken JSON under today's key must lead to an empty log, not to an error.
    localStorage.setItem(`${prefix}2026-03-05`, '{"half":');
    open();
    const dedupeKey = 'k';
    act(() => log.addSignal('AAPL', 'LONG', 'STRATEGY_ALERT', { dedupeKey }));
    const again = act(() => log.addSignal('AAPL', 'LONG', 'STRATEGY_ALERT', { dedupeKey }));
    // The duplicate is dropped from the list, yet the caller still gets an entry with an id: 13
    // digits of milliseconds, then nine base-36 characters.
    expect(again.id).toMatch(/^\d{13}-[\da-z]{9}$/);
    expect(log.signals).toHaveLength(1);
    // All 20 are added before a single render. Together with AAPL that makes 21, so the oldest
    // one, AAPL, falls out.
    act(() => {
      for (let index = 0; index < 20; index++) log.addSignal(`S${index}`, 'LONG', 'COPILOT_ALERT');
    });
    expect(log.signals).toHaveLength(20);
    expect(log.signals[0]?.symbol).toBe('S19');
    expect(log.getSignalsForSymbol('AAPL')).toEqual([]);
    expect(log.getSignalStats()).toMatchObject({ copilotAlerts: 20, strategyAlerts: 0 });
    act(() => log.clearSignals());
    expect(stored('2026-03-05')).toEqual([]);
  });

  it('tracks the price of a confirmed signal for five minutes, in its direction', () => {
    open();
    const setup = { side: 'SHORT', sweepPrice: 11, vwapAtSweep: 10.5 } as const;
    act(() => {
      log.logCandidate('TSLA', setup);
      log.logInvalidated('TSLA', setup, 'Back above.');
      log.logExpired('TSLA', setup);
      log.logConfirmed('AAPL', { side: 'LONG', entry: 10, stop: 9 });
      log.logConfirmed('AAPL', { side: 'SHORT', entry: 10, stop: 11 });
    });
    const farthest = () => log.getSignalsForSymbol('AAPL').map(({ maxPrice }) => maxPrice);
    act(() => log.updateMaxPrice('AAPL', 10.5, 9.8));
    act(() => log.updateMaxPrice('AAPL', 10.2, 9.9));
    // Newest first, so the short comes before the long. From the entry of 10 the short takes the
    // low of 9.8 and the long the high of 10.5; the second update, 10.2 and 9.9, beats neither.
    expect(farthest()).toEqual([9.8, 10.5]);
    expect(log.getActiveTrackingSignals('AAPL')).toHaveLength(2);

    vi.setSystemTime(Date.now() + 300_000);
    const before = log.signals;
    act(() => log.updateMaxPrice('AAPL', 99, 1));
    // At exactly 300,000 ms tracking is over, and the unchanged list must be the same object, so
    // that nothing renders or is stored again.
    expect(log.signals).toBe(before);
    expect(log.getActiveTrackingSignals('AAPL')).toEqual([]);
    expect(log.signals.slice(2)).toMatchObject([
      { type: 'EXPIRED', reason: 'Confirmation timeout', sweepPrice: 11, vwap: 10.5 },
      { type: 'INVALIDATED', reason: 'Back above.' },
      { type: 'CANDIDATE', side: 'SHORT' },
    ]);
  });
});
