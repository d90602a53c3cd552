import { useEffect } from 'react';
import { strategiesChanged } from './events';

/** Calls `refresh` now, regularly, on focus and after a change to the strategies. */
export function useRefresh(refresh: () => Promise<void>, pollMs: number): void {
  useEffect(() => {
    const refreshNow = () => void refresh();
    refreshNow();
    const timer = setInterval(refreshNow, pollMs);
    const events = ['focus', strategiesChanged];
    for (const name of events) window.addEventListener(name, refreshNow);
    return () => {
      clearInterval(timer);
      for (const name of events) window.removeEventListener(name, refreshNow);
    };
  }, [refresh, pollMs]);
}
