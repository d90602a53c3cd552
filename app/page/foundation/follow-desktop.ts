import { createLogger } from './logger';

/**
 * Applies the desktop process's current value, if it has one, and each later one. Returns the
 * unsubscribe function.
 */
export function followDesktop<Value>(
  read: () => Promise<Value | null>,
  subscribe: (listener: (value: Value) => void) => () => void,
  apply: (value: Value) => void,
): () => void {
  /** An event is newer than the reply to `read`. */
  let awaitsReply = true;
  const unsubscribe = subscribe((value) => {
    awaitsReply = false;
    apply(value);
  });
  read().then(
    (value) => {
      if (value && awaitsReply) apply(value);
    },
    (error: unknown) => createLogger('Desktop').warn('Failed to read the current state:', error),
  );
  return () => {
    awaitsReply = false;
    unsubscribe();
  };
}
