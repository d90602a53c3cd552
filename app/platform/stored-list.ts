import { errorMessage } from '../shared/errors';
import { parseJson } from '../shared/json';
import { readTextFileSync, replaceFileSync } from './files';
import type { Logger } from './logger';

export interface StoredListOptions<Item> {
  file: string;
  keyOf: (item: Item) => string;
  logger: Logger;
}

/**
 * A list of records that is kept in memory and in a JSON file. A file that can't be read at the
 * moment, as one that another program locks, is read later, and not overwritten before. A damaged
 * one counts as empty.
 */
export function createStoredList<Item>({ file, keyOf, logger }: StoredListOptions<Item>) {
  let items: readonly Item[] = [];
  let isLoaded = false;

  function load(): void {
    try {
      const stored = parseJson(readTextFileSync(file) ?? '');
      const all = [...items, ...(Array.isArray(stored) ? (stored as Item[]) : [])];
      items = [...new Map(all.map((item) => [keyOf(item), item])).values()];
      isLoaded = true;
    } catch (error) {
      logger.error(errorMessage(error, `${file} can't be read.`));
    }
  }

  function get(): readonly Item[] {
    if (!isLoaded) load();
    return items;
  }

  return {
    get,

    /** A failed write is logged: the change is then lost at the next start. */
    change(update: (items: readonly Item[]) => readonly Item[]): void {
      items = update(get());
      if (!isLoaded) return;
      try {
        replaceFileSync(file, JSON.stringify(items, null, 2));
      } catch (error) {
        logger.error(errorMessage(error, `${file} can't be written.`));
      }
    },
  };
}
