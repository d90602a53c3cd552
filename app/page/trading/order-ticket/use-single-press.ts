import { useState, type KeyboardEvent, type MouseEvent } from 'react';

/** A click this soon after the response comes before the user can have read it. */
export const PRESS_COOLDOWN_MS = 600;

/**
 * Guards a button against duplicate submits. Ignores the second half of a double click, key
 * repeats, and clicks during the request or just after it.
 */
export function useSinglePress(act: () => Promise<void>) {
  const [busy, setBusy] = useState(false);

  async function press(): Promise<void> {
    setBusy(true);
    await act().finally(() => {
      setTimeout(() => setBusy(false), PRESS_COOLDOWN_MS);
    });
  }

  return {
    busy,
    onClick({ detail }: MouseEvent) {
      if (detail <= 1) void press();
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.repeat && event.key === 'Enter') event.preventDefault();
    },
  };
}
