/**
 * Hands out a fixed number of slots. A call inserts its entry into the sorted waiting list and
 * pauses until startNext() grants it a slot; then it runs its task and returns the slot, after a
 * failure too, which lets the next entry start. The list and the count of running tasks are shared
 * by the calls to one queue.
 */
interface HistoricalQueueItem {
  priority: number;
  start: () => void;
}

/** Limits the number of concurrent tasks. The highest priority runs first, equal ones in order. */
export function createRequestQueue(concurrency: number) {
  const waiting: HistoricalQueueItem[] = [];
  let running = 0;

  function startNext(): void {
    while (running < concurrency) {
      const entry = waiting.shift();
      if (!entry) return;
      // Counted before the task begins, since the paused call resumes later; otherwise this loop
      // would grant too many slots.
      running++;
      entry.start();
    }
  }

  return async function enqueue<Result>(
    priority: number,
    task: () => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    await new Promise<void>((resolve, reject) => {
      // Throwing here rejects the promise before the try block below, so no slot is returned that
      // was never taken.
      signal?.throwIfAborted();
      const onAbort = () => {
        waiting.splice(waiting.indexOf(entry), 1);
        reject(signal?.reason as Error);
      };
      const entry: HistoricalQueueItem = {
        priority,
        start: () => {
          // From here on the entry is no longer in the list. A later abort would get -1 from
          // indexOf, and splice would remove the last waiting entry, which belongs to another
          // call.
          signal?.removeEventListener('abort', onAbort);
          resolve();
        },
      };
      signal?.addEventListener('abort', onAbort, { once: true });
      // Looks for a strictly lower priority, which keeps equal ones in order: with 100, 0 and -100
      // waiting, a new 0 goes to index 2, behind the older 0.
      const place = waiting.findIndex((other) => other.priority < priority);
      waiting.splice(place < 0 ? waiting.length : place, 0, entry);
      startNext();
    });
    try {
      return await task();
    } finally {
      running--;
      startNext();
    }
  };
}
