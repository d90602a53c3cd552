import { useEffect, useState } from 'react';
import { apiOrigin } from '../foundation/api/api-origin';

export interface ServerHealth {
  state: 'checking' | 'online' | 'lost';
  /** How long the last answer took. */
  answerMs: number | null;
}

const calmPauseMs = 5_000;
const lostPauseMs = 1_500;
const answerLimitMs = 3_000;

async function measureAnswer(signal: AbortSignal): Promise<number | null> {
  const startedAt = performance.now();
  try {
    const reply = await fetch(`${apiOrigin}/api/health`, {
      cache: 'no-store',
      signal: AbortSignal.any([signal, AbortSignal.timeout(answerLimitMs)]),
    });
    // Another program on the port may answer too, but not in these words.
    const { service } = (await reply.json()) as { service?: unknown };
    return reply.ok && service === 'Nimbrel' ? performance.now() - startedAt : null;
  } catch {
    return null;
  }
}

/** Asks the server every few seconds whether it answers, more often while it doesn't. */
export function useServerHealth(): ServerHealth {
  const [health, setHealth] = useState<ServerHealth>({ state: 'checking', answerMs: null });

  useEffect(() => {
    const unmounted = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;

    async function check() {
      const answerMs = await measureAnswer(unmounted.signal);
      if (unmounted.signal.aborted) return;
      setHealth({ state: answerMs === null ? 'lost' : 'online', answerMs });
      timer = setTimeout(() => void check(), answerMs === null ? lostPauseMs : calmPauseMs);
    }

    void check();
    return () => {
      unmounted.abort();
      clearTimeout(timer);
    };
  }, []);

  return health;
}
