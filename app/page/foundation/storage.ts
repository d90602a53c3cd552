/**
 * What the page keeps in the browser. Storage may be full, switched off or changed by hand: then
 * nothing is kept, and the page goes on without it.
 */

/** The value under the key, or null when there is none that can be read. */
export function readStored(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null') as unknown;
  } catch {
    return null;
  }
}

export function writeStored(key: string, value: unknown): void {
  try {
    localStorage.setItem(key, JSON.stringify(value));
  } catch {
    // Kept until the page is closed, by whoever holds the value.
  }
}

export function removeStored(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Then nothing is kept there either.
  }
}
