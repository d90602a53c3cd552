import { useRef, type KeyboardEvent, type MouseEvent } from 'react';

/** A key that bounces, or is pressed twice in the habit of a double click. */
const sameWishMs = 500;

/**
 * For a button that must act once however it is pressed: the second half of a double click and the
 * repeats of a held key count for nothing, also when the first press has long been answered.
 */
export function useSinglePress(act: () => void) {
  const pressedAt = useRef(-Infinity);
  return {
    onClick({ detail, timeStamp }: MouseEvent) {
      const isRepeat = detail > 1 || timeStamp - pressedAt.current < sameWishMs;
      pressedAt.current = timeStamp;
      if (!isRepeat) act();
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.repeat && event.key === 'Enter') event.preventDefault();
    },
  };
}
