export interface MarkerSplitter {
  push(text: string): void;
  /** Emits the held-back text at the end of the stream. */
  flush(): void;
}

/**
 * Splits streamed text into the parts inside and outside two markers. Holds back only text that may
 * be the beginning of a marker.
 */
export function createMarkerSplitter(
  begin: string,
  end: string,
  onText: (text: string, isInside: boolean) => void,
): MarkerSplitter {
  let isInside = false;
  let pending = '';

  function emit(length: number): void {
    if (length > 0) onText(pending.slice(0, length), isInside);
    pending = pending.slice(length);
  }

  return {
    push(text) {
      pending += text;
      let marker = isInside ? end : begin;
      for (let at = pending.indexOf(marker); at >= 0; at = pending.indexOf(marker)) {
        emit(at);
        pending = pending.slice(marker.length);
        isInside = !isInside;
        marker = isInside ? end : begin;
      }
      let held = Math.min(marker.length - 1, pending.length);
      while (!pending.endsWith(marker.slice(0, held))) held -= 1;
      emit(pending.length - held);
    },
    flush: () => emit(pending.length),
  };
}
