import { useRef, type KeyboardEvent, type MouseEvent } from 'react';

/** A press so soon after the answer was meant for the button as it stood before. */
const afterAnswerMs = 600;

/**
 * For a button that must act once for each wish of the user. The second half of a double click, the
 * repeats of a held or bouncing key, and impatient presses until the answer is read count for
 * nothing, however fast the answer came.
 */
export function useSinglePress(act: () => Promise<void>) {
  const quietUntil = useRef(0);
  async function press({ detail, timeStamp }: MouseEvent): Promise<void> {
    if (detail > 1 || timeStamp < quietUntil.current) return;
    quietUntil.current = Infinity;
    await act().finally(() => {
      quietUntil.current = performance.now() + afterAnswerMs;
    });
  }
  return {
    onClick: (event: MouseEvent) => void press(event),
    onKeyDown(event: KeyboardEvent) {
      if (event.repeat && event.key === 'Enter') event.preventDefault();
    },
  };
}
