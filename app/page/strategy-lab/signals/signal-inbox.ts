import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { postSignalAck } from '../../foundation/api';
import { addSignal, followPendingSignals, reloadPendingSignals } from '../../foundation/live';
import { createStore } from '../../foundation/store';
import { isSignalSoundEnabled } from '../../trading';

export const isOpenAt =
  (now: number) =>
  ({ expiresAt }: StrategySignal): boolean =>
    !expiresAt || Date.parse(expiresAt) > now;

/** The pending signals that haven't been handled in this window, newest first. */
export function createSignalInbox() {
  const store = createStore<{ signals: StrategySignal[] }>({ signals: [] });
  const handledIds = new Set<string>();
  const seenIds = new Set<string>();
  let hasLoaded = false;

  /** Marks the signals as seen. Returns those that are new and have their sound on. */
  function markSeen(signals: StrategySignal[]): StrategySignal[] {
    const unseen = signals.filter(({ id }) => !seenIds.has(id));
    for (const { id } of unseen) seenIds.add(id);
    return unseen.filter(({ strategyId }) => strategyId && isSignalSoundEnabled(strategyId));
  }

  return {
    store,

    /**
     * Announces each new signal once, except those of the first load. Returns the stop
     * function.
     */
    follow: (announce: (signals: StrategySignal[]) => void = () => {}) =>
      followPendingSignals({
        onLoad(pending) {
          const signals = pending.filter(({ id }) => !handledIds.has(id));
          const audible = markSeen(signals);
          if (hasLoaded) announce(audible);
          hasLoaded = true;
          store.set({ signals });
        },
        onPush(signal) {
          if (handledIds.has(signal.id)) return;
          store.set(({ signals }) => ({ signals: addSignal(signals, signal) }));
          announce(markSeen([signal]));
        },
      }),

    acknowledge(signalId: string, status: 'approved' | 'dismissed'): void {
      handledIds.add(signalId);
      store.set(({ signals }) => ({ signals: signals.filter(({ id }) => id !== signalId) }));
      postSignalAck(signalId, status).then(reloadPendingSignals, () => {
        // The signal stays hidden here, and expires on the server.
      });
    },
  };
}
