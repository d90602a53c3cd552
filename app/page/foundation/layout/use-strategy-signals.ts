/*
 * Keeps a list of pending signals in step with the initial load and later pushes.
 */
import { useEffect, useState } from 'react';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { addSignal, followPendingSignals } from '../live';

/** Returns the user's pending signals of Python strategies, newest first. */
export function useStrategySignals(uid: string | null): StrategySignal[] {
  const [signals, setSignals] = useState<StrategySignal[]>([]);
  useEffect(() => {
    if (!uid) return;
    const stop = followPendingSignals({
      onLoad: setSignals,
      onPush: (signal) => setSignals((known) => addSignal(known, signal)),
    });
    // Runs when the user changes too, so one user's signals don't linger for the next.
    return () => {
      stop();
      setSignals([]);
    };
  }, [uid]);
  return signals;
}
