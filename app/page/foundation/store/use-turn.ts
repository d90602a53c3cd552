import { useEffect, useState } from 'react';

/**
 * Returns true once no other window of this browser has the turn of that name. It lasts as long as the
 * component; a window that closes, reloads or crashes passes it on.
 */
export function useTurn(name: string): boolean {
  const [hasTurn, setHasTurn] = useState(false);
  useEffect(() => {
    const end = new AbortController();
    const { signal } = end;
    const keep = () =>
      new Promise<void>((resolve) => {
        setHasTurn(true);
        signal.addEventListener('abort', () => resolve());
      });
    navigator.locks.request(name, { signal }, keep).catch((error: unknown) => {
      if (!signal.aborted) throw error;
    });
    return () => end.abort();
  }, [name]);
  return hasTurn;
}
