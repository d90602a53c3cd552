import { createStore, useStore } from '../store';

/** Something that waits for the user, or that works no more. Written in the user's language. */
export interface BellEntry {
  id: string;
  title: string;
  text: string;
  /** The screen that shows more. */
  path: string;
}

/** Who reports: each source replaces only its own entries. */
type BellSource = 'orders' | 'strategies' | 'prices' | 'lab';

const store = createStore<Record<BellSource, readonly BellEntry[]>>({
  orders: [],
  strategies: [],
  prices: [],
  lab: [],
});

/** Lists what needs attention in the bell, in place of what this source has listed before. */
export function showBellEntries(source: BellSource, entries: readonly BellEntry[]): void {
  if (JSON.stringify(entries) !== JSON.stringify(store.get()[source]))
    store.set({ [source]: entries });
}

export const useBellEntries = (): readonly BellEntry[] => Object.values(useStore(store)).flat();
