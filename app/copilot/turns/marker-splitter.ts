export interface MarkerSplitter {
  push(text: string): void;
  /** Hands on what could still have become a marker. */
  flush(): void;
}

/**
 * Tells the text between two markers from the text around it, as it comes in pieces. Only what may
 * be the beginning of a marker waits for the next piece.
 */
export function createMarkerSplitter(
  begin: string,
  end: string,
  onText: (text: string, isInside: boolean) => void,
): MarkerSplitter {
  let isInside = false;
  let pending = '';

  function handOn(length: number): void {
    if (length > 0) onText(pending.slice(0, length), isInside);
    pending = pending.slice(length);
  }

  return {
    push(text) {
      pending += text;
      let marker = isInside ? end : begin;
      for (let at = pending.indexOf(marker); at >= 0; at = pending.indexOf(marker)) {
        handOn(at);
        pending = pending.slice(marker.length);
        isInside = !isInside;
        marker = isInside ? end : begin;
      }
      let held = Math.min(marker.length - 1, pending.length);
      while (!pending.endsWith(marker.slice(0, held))) held -= 1;
      handOn(pending.length - held);
    },
    flush: () => handOn(pending.length),
  };
}
