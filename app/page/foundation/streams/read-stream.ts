/** The text of a reply as it arrives. A character cut in two by the network comes whole. */
export async function* readText(response: Response): AsyncGenerator<string> {
  if (!response.body) throw new Error('No response stream available');
  const reader = response.body.pipeThrough(new TextDecoderStream()).getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return;
      yield value;
    }
  } finally {
    // Whoever stops reading early closes the connection, so that the server stops its work.
    reader.cancel().catch(() => undefined);
  }
}

/** The pieces that a separator ends. What a broken connection left unfinished doesn't count. */
export async function* readPieces(response: Response, separator: RegExp): AsyncGenerator<string> {
  let rest = '';
  for await (const text of readText(response)) {
    const pieces = (rest + text).split(separator);
    rest = pieces.pop() ?? '';
    yield* pieces;
  }
}
