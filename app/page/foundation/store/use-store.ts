import { useSyncExternalStore } from 'react';
import type { Store } from './store';

type ReadableStore<State extends object> = Pick<Store<State>, 'get' | 'subscribe'>;

/**
 * Returns the state, or the selected part of it, and re-renders only when that changes. Select a
 * field or a primitive: a selector that builds a new object on each call loops forever.
 */
export function useStore<State extends object, Value = State>(
  store: ReadableStore<State>,
  select: (state: State) => Value = (state) => state as unknown as Value,
): Value {
  return useSyncExternalStore(store.subscribe, () => select(store.get()));
}
