/** Describes the errors of a strategy's code, with their lines. */
import { errorMessage, InvalidInputError } from '../../../shared/errors';

/** In the stack of an error, compiled code has this name. */
const SOURCE_NAME = 'strategy-code';

/** Added to the end of compiled code. */
export const sourceNote = `\n//# sourceURL=${SOURCE_NAME}`;

/** The lines before the author's code: the function's head, and the strict-mode directive. */
const LINES_BEFORE = 3;

/** Code may put its whole context into a message, which is shown and compared at each price. */
const MAX_MESSAGE_CHARS = 1000;

/** A mistake that was found before the code ran. */
export class StrategyCodeError extends InvalidInputError {
  override name = 'StrategyCodeError';

  constructor(
    message: string,
    readonly line: number,
  ) {
    super(message);
  }
}

function findLine(error: unknown): number | null {
  if (error instanceof StrategyCodeError) return error.line;
  const stack = error instanceof Error ? error.stack : undefined;
  const line = new RegExp(`\\b${SOURCE_NAME}:(\\d+):`).exec(stack ?? '')?.[1];
  return line === undefined ? null : Number(line) - LINES_BEFORE;
}

/** Returns the message, such as "hold is not defined (line 5)". */
export function describeCodeError(error: unknown, fallback: string): string {
  try {
    const message = errorMessage(error, fallback).slice(0, MAX_MESSAGE_CHARS);
    const line = findLine(error);
    return line === null ? message : `${message} (line ${line})`;
  } catch {
    // The error has a getter, which is strategy code, too, and can't run any more.
    return fallback;
  }
}
