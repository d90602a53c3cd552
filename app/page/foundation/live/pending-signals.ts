import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { createApiSocket, fetchStrategySignals } from '../api';

const POLL_MS = 60_000;
const MAX_SIGNALS = 20;

/** Puts a signal first in the list, replacing the earlier ones of its strategy. */
export function addSignal(signals: StrategySignal[], signal: StrategySignal): StrategySignal[] {
  const { id, strategyId } = signal;
  const others = signals.filter(
    (known) => known.id !== id && (!strategyId || known.strategyId !== strategyId),
  );
  return [signal, ...others].slice(0, MAX_SIGNALS);
}

interface PendingSignalListeners {
  /** Receives the whole list, newest first: at once, every minute, on focus and on reconnect. */
  onLoad: (signals: StrategySignal[]) => void;
  onPush: (signal: StrategySignal) => void;
}

const loaders = new Set<() => void>();

/** Makes every follower load the list now: the server pushes new signals, but not handled ones. */
export function reloadPendingSignals(): void {
  for (const load of loaders) load();
}

/** Follows the pending signals of Python strategies. Returns the function that stops it. */
export function followPendingSignals({ onLoad, onPush }: PendingSignalListeners): () => void {
  let isStopped = false;
  const load = () => {
    fetchStrategySignals({ status: 'pending', limit: MAX_SIGNALS }).then(
      (signals) => {
        if (!isStopped) onLoad(signals);
      },
      () => {
        // Keeps the current list until the next load.
      },
    );
  };
  load();
  loaders.add(load);
  const timer = setInterval(load, POLL_MS);
  window.addEventListener('focus', load);
  const socket = createApiSocket();
  socket.on('connect', load);
  socket.on('python-strategy-signal', (signal) => {
    if (typeof signal?.id === 'string' && signal.status === 'pending') onPush(signal);
  });
  return () => {
    isStopped = true;
    loaders.delete(load);
    clearInterval(timer);
    window.removeEventListener('focus', load);
    socket.disconnect();
  };
}
