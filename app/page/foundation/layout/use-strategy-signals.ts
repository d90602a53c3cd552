import { useEffect, useState } from 'react';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { addSignal, followPendingSignals } from '../live';

/** The signals of Python strategies that wait for this user, newest first. */
export function useStrategySignals(uid: string | null): StrategySignal[] {
  const [signals, setSignals] = useState<StrategySignal[]>([]);
  useEffect(() => {
    if (!uid) return;
    const stop = followPendingSignals({
      onLoad: setSignals,
      onPush: (signal) => setSignals((known) => addSignal(known, signal)),
    });
    return () => {
      stop();
      setSignals([]);
    };
  }, [uid]);
  return signals;
}
