import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { postSignalAck } from '../../foundation/api';
import { addSignal, followPendingSignals, reloadPendingSignals } from '../../foundation/live';
import { createStore } from '../../foundation/store';

export const isOpenAt =
  (now: number) =>
  ({ expiresAt }: StrategySignal): boolean =>
    !expiresAt || Date.parse(expiresAt) > now;

/** The pending signals that haven't been handled in this window, newest first. */
export function createSignalInbox() {
  const store = createStore<{ signals: StrategySignal[] }>({ signals: [] });
  const handledIds = new Set<string>();

  return {
    store,

    /** Returns the stop function. */
    follow: () =>
      followPendingSignals({
        onLoad: (pending) =>
          store.set({ signals: pending.filter(({ id }) => !handledIds.has(id)) }),
        onPush(signal) {
          if (handledIds.has(signal.id)) return;
          store.set(({ signals }) => ({ signals: addSignal(signals, signal) }));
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
