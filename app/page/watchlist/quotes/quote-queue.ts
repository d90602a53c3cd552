import { startTimer, stopTimer, type Timer } from '../../foundation/timers';
import type { Desk } from '../desk/desk';
import { changeItems } from '../list/list-changes';
import type { QuoteUpdate } from '../types';
import { applyQuoteUpdate } from './apply-quote-update';
import { describeUpdate, isOvertaken } from './is-overtaken';

/** Eight times a second, which is faster than anyone can read. */
const BETWEEN_FLUSHES_MS = 125;

/** Batches live prices, and applies the newest of each symbol to its row. */
export function createQuoteQueue({ list, recentPrices }: Desk) {
  let pending = new Map<string, QuoteUpdate>();
  let timer: Timer | undefined;
  /** From a monotonic clock: after the system clock is set back, prices would wait. */
  let flushedAt = -Infinity;

  function flush(): void {
    stopTimer(timer);
    timer = undefined;
    flushedAt = performance.now();
    const updates = pending;
    pending = new Map();
    changeItems(list, (item) => {
      const update = updates.get(item.symbol);
      return update ? applyQuoteUpdate(recentPrices, item, update) : item;
    });
  }

  return {
    add(update: QuoteUpdate | null): void {
      if (!update) return;
      const before = pending.get(update.symbol);
      const isOlder = before && isOvertaken(describeUpdate(update), describeUpdate(before));
      // A tick has no volume, and mustn't drop that of the bar before it.
      const volume = update.volume ?? before?.volume ?? null;
      pending.set(update.symbol, { ...(isOlder ? before : update), volume });
      const wait = BETWEEN_FLUSHES_MS - (performance.now() - flushedAt);
      timer ??= startTimer(flush, Math.max(0, wait));
    },
    flush,
    /** Drops the pending prices. */
    stop: () => stopTimer(timer),
  };
}
