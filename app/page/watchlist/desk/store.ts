import { useSyncExternalStore } from 'react';

/** A piece of the screen's state that lives outside React, so that a change repaints only readers. */
export interface Store<State extends object> {
  get: () => State;
  /** Lays the fields over the state, or those that the function makes of it. */
  set: (change: Partial<State> | ((state: State) => Partial<State>)) => void;
  subscribe: (listener: () => void) => () => void;
}

export function createStore<State extends object>(initial: State): Store<State> {
  let state = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => state,
    set(change) {
      const fields = typeof change === 'function' ? change(state) : change;
      const names = Object.keys(fields) as (keyof State)[];
      if (names.every((name) => Object.is(fields[name], state[name]))) return;
      state = { ...state, ...fields };
      for (const listener of listeners) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/**
 * Draws anew only when what is selected becomes another value. So select a field, or a value made of
 * fields that compares equal (a number, a text): a new object each time would never come to rest.
 */
export function useStore<State extends object, Value>(
  store: Store<State>,
  select: (state: State) => Value,
): Value {
  return useSyncExternalStore(store.subscribe, () => select(store.get()));
}
