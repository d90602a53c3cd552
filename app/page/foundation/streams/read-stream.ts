import { throwConnectionError } from './stream-failure';

/** Yields the response text as it arrives, without splitting multi-byte characters. */
async function* readText(response: Response): AsyncGenerator<string> {
  if (!response.body) throw new Error('No response stream available');
  const reader = response.body.pipeThrough(new TextDecoderStream()).getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read().catch(throwConnectionError);
      if (done) return;
      yield value;
    }
  } finally {
    // Stopping early closes the connection, so that the server stops its work.
    reader.cancel().catch(() => undefined);
  }
}

/** Yields each separator-terminated chunk. An unterminated rest is dropped. */
export async function* readPieces(response: Response, separator: RegExp): AsyncGenerator<string> {
  let rest = '';
  for await (const text of readText(response)) {
    const pieces = (rest + text).split(separator);
    rest = pieces.pop() ?? '';
    yield* pieces;
  }
}
