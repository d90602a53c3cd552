const TAIL_LENGTH = 1200;

/** The end of a process's output, where it tells why it failed. Null when it wrote nothing. */
export function extractStderrTail(output: unknown, maxLength = TAIL_LENGTH): string | null {
  return typeof output === 'string' ? output.trim().slice(-maxLength) || null : null;
}
