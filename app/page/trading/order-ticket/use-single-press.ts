import { useState, type KeyboardEvent, type MouseEvent } from 'react';

/** Until then nobody has read the answer, so a press is meant for the button as it stood before. */
export const PRESS_COOLDOWN_MS = 600;

/**
 * For a button that must act once for each wish of the user. The second half of a double click, the
 * repeats of a held key, and impatient presses count for nothing, however fast the answer comes.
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
