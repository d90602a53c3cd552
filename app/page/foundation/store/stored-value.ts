import { useMemo, useSyncExternalStore } from 'react';
import { saveStoredText, subscribeOtherWindows } from './storage';

interface StoredValueOptions<Value> {
  key: string;
  /** Dispatched on `window` after each write. Defaults to a name derived from the key. */
  changeEvent?: string;
  /** Validates the stored JSON. Receives undefined when nothing is stored, and may throw. */
  parse: (stored: unknown) => Value;
  /** The value when storage, the JSON or `parse` fails. Defaults to `parse(undefined)`. */
  recover?: (error: unknown) => Value;
}

/** One JSON value in local storage, observable from this window and from others. */
export interface StoredValue<Value> {
  /** Reads storage on every call, and returns a fresh value. */
  read: () => Value;
  /**
   * Throws when storage is full or disabled; the old value then stays, no event fires, and the user
   * is warned.
   */
  write: (value: Value) => void;
  /** Calls the listener after each change in any window. Returns the unsubscribe function. */
  subscribe: (listener: () => void) => () => void;
}

export function createStoredValue<Value>({
  key,
  changeEvent = `stored-value-change:${key}`,
  parse,
  recover = () => parse(undefined),
}: StoredValueOptions<Value>): StoredValue<Value> {
  return {
    read() {
      try {
        const text = localStorage.getItem(key);
        return parse(text ? JSON.parse(text) : undefined);
      } catch (error) {
        return recover(error);
      }
    },
    write(value) {
      saveStoredText(key, JSON.stringify(value));
      window.dispatchEvent(new Event(changeEvent));
    },
    subscribe(listener) {
      const notify = () => listener();
      const unsubscribe = subscribeOtherWindows(key, notify);
      window.addEventListener(changeEvent, notify);
      return () => {
        unsubscribe();
        window.removeEventListener(changeEvent, notify);
      };
    },
  };
}

/** Returns the current value, and re-renders when any window changes it. */
export function useStoredValue<Value>(stored: StoredValue<Value>): Value {
  const { subscribe, getSnapshot } = useMemo(() => watch(stored), [stored]);
  return useSyncExternalStore(subscribe, getSnapshot);
}

/** React needs a snapshot that keeps its identity between changes. */
function watch<Value>(stored: StoredValue<Value>) {
  let value = stored.read();
  return {
    getSnapshot: () => value,
    subscribe: (listener: () => void) => {
      const refresh = () => {
        const next = stored.read();
        if (JSON.stringify(next) === JSON.stringify(value)) return;
        value = next;
        listener();
      };
      // The value may have changed between the render and this subscription.
      refresh();
      return stored.subscribe(refresh);
    },
  };
}
