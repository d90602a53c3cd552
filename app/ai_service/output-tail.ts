const TAIL_LENGTH = 1200;

/** Returns the end of a process's output, which usually has the error. Null if it is empty. */
export function extractStderrTail(output: unknown, maxLength = TAIL_LENGTH): string | null {
  return typeof output === 'string' ? output.trim().slice(-maxLength) || null : null;
}
