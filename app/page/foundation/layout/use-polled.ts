import { useEffect, useState } from 'react';
import { requestErrorMessage } from '../api';
import { createStore, useStore } from '../store';

const POLL_MS = 30_000;

const refreshes = createStore({ count: 0 });

/** Updates the header at once, so that it never shows the old account after a change of broker. */
export function refreshWorkspaceStatus(): void {
  refreshes.set(({ count }) => ({ count: count + 1 }));
}

interface Polled<Report> {
  /** The latest successful response. */
  report: Report | null;
  /** The error of the latest poll; null if it succeeded. */
  error: string | null;
}

/** Polls now and every 30 s. `read` must have a stable identity. */
export function usePolled<Report>(read: () => Promise<Report>, fallback: string): Polled<Report> {
  const [polled, setPolled] = useState<Polled<Report>>({ report: null, error: null });
  const { count: refreshCount } = useStore(refreshes);
  useEffect(() => {
    let stopped = false;
    async function poll() {
      try {
        const report = await read();
        if (!stopped) setPolled({ report, error: null });
      } catch (failure) {
        const error = requestErrorMessage(failure, fallback);
        if (!stopped) setPolled(({ report }) => ({ report, error }));
      }
    }
    void poll();
    const timer = setInterval(() => void poll(), POLL_MS);
    return () => {
      stopped = true;
      clearInterval(timer);
    };
  }, [read, fallback, refreshCount]);
  return polled;
}
