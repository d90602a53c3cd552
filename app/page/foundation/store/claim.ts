/**
 * Resolves to true for the first window that claims the name. Until that window closes, all later
 * calls get false, also from itself. Uses a lock, since other windows see a storage change a few
 * milliseconds late.
 */
export function claim(name: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(name, { ifAvailable: true }, (lock) => {
        resolve(lock !== null);
        // The lock is held for as long as this promise is pending.
        return lock && new Promise(() => {});
      })
      .catch(reject);
  });
}
