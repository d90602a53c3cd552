/**
 * Whether this window is the first to ask for the name. Until it closes, everybody else hears no,
 * itself included. Storage can't tell: other windows see a change of it a few milliseconds late.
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
