/** State that lives outside React, so that a change re-renders only the components that read it. */
export interface Store<State extends object> {
  get: () => State;
  /** Merges the fields into the state. Listeners are called only if a field changed. */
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
