/** Splits chunked text into trimmed lines, skipping blank ones. */
export function createLineSplitter(onLine: (line: string) => void) {
  // Joined only once the line is complete: a long one arrives in hundreds of chunks.
  let pieces: string[] = [];

  function flush(): void {
    const line = pieces.join('').trim();
    pieces = [];
    if (line) onLine(line);
  }

  return {
    push(text: string): void {
      let start = 0;
      for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
        pieces.push(text.slice(start, end));
        start = end + 1;
        flush();
      }
      if (start < text.length) pieces.push(text.slice(start));
    },
    /** Emits any text after the last line feed. */
    flush,
  };
}
