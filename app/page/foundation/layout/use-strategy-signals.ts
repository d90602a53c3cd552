import { useEffect, useState } from 'react';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { ApiRequestError, createApiSocket, fetchStrategySignals } from '../api';

const pollMs = 60_000;
const mostSignals = 20;

/** A strategy's new signal takes the place of its earlier ones. */
function addSignal(signals: StrategySignal[], signal: StrategySignal): StrategySignal[] {
  const { id, strategyId } = signal;
  const others = signals.filter(
    (known) => known.id !== id && (!strategyId || known.strategyId !== strategyId),
  );
  return [signal, ...others].slice(0, mostSignals);
}

/** The signals of Python strategies that wait for this user, newest first. */
export function useStrategySignals(uid: string | null): StrategySignal[] {
  const [signals, setSignals] = useState<StrategySignal[]>([]);
  useEffect(() => {
    if (!uid) return;
    let stopped = false;
    let hasLab = true;
    const refresh = () => {
      if (!hasLab) return;
      fetchStrategySignals({ status: 'pending', limit: mostSignals }).then(
        (pending) => {
          if (!stopped) setSignals(pending);
        },
        (error: unknown) => {
          // The list stays as it was until the next try. A server without the lab isn't asked again.
          hasLab = !(error instanceof ApiRequestError && error.status === 404);
        },
      );
    };
    refresh();
    const timer = setInterval(refresh, pollMs);
    window.addEventListener('focus', refresh);
    const socket = createApiSocket();
    socket.on('connect', refresh);
    socket.on('python-strategy-signal', (signal) => {
      if (signal.status === 'pending') setSignals((known) => addSignal(known, signal));
    });
    return () => {
      stopped = true;
      clearInterval(timer);
      window.removeEventListener('focus', refresh);
      socket.disconnect();
      setSignals([]);
    };
  }, [uid]);
  return signals;
}
