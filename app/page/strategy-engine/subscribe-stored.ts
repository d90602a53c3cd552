/**
 * Calls the listener after each change of what is stored under the key: in this window, where the
 * writer dispatches the event, and in others. Answers how to end that.
 */
export function subscribeStored(key: string, event: string, listener: () => void): () => void {
  const onStorage = (change: StorageEvent) => {
    // Without a key the whole storage was cleared.
    if (change.key === key || change.key === null) listener();
  };
  window.addEventListener(event, listener);
  window.addEventListener('storage', onStorage);
  return () => {
    window.removeEventListener(event, listener);
    window.removeEventListener('storage', onStorage);
  };
}
