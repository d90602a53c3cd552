import { useEffect } from 'react';
import { useStore, useTurn } from '../../foundation/store';
import type { Desk } from '../desk/desk';

/**
 * Finds out where strategies run. It is one window, since each would send the orders of its own. What they
 * remember is in the storage that all windows of a browser share, so the next one goes on with it.
 */
export function useStrategyPlace({ connection, strategies }: Desk): void {
  const isGuest = useStore(connection, (state) => state.isGuest);
  const hasTurn = useTurn('client_strategies');
  useEffect(() => {
    const inThisBrowser = hasTurn ? 'here' : 'otherWindow';
    strategies.set({ place: isGuest === null ? null : isGuest ? 'app' : inThisBrowser });
  }, [strategies, isGuest, hasTurn]);
}
