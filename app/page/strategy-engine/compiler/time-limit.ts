/** Longer than any honest evaluation, short enough for the page to go on as if nothing was. */
export const TIME_LIMIT_MS = 250;

export class StrategyTimeLimitError extends Error {
  override name = 'StrategyTimeLimitError';

  constructor() {
    super(`Strategy code ran for more than ${TIME_LIMIT_MS} ms and was stopped.`);
  }
}

// Reading the clock costs as much as a short loop's step.
const CHECKS_PER_LOOK = 64;
let checksUntilLook = 0;
let deadline = -Infinity;

/**
 * Runs strategy code. It can't be stopped from outside, so its loops and functions call `checkTime`.
 * What goes on after the run, such as the rest of an async function, fails at its first checks.
 */
export function runWithTimeLimit<Result>(run: () => Result): Result {
  checksUntilLook = 0;
  deadline = performance.now() + TIME_LIMIT_MS;
  try {
    const result = run();
    // It may have caught the error itself, or spent its time in one long call.
    checkDeadline();
    return result;
  } finally {
    checksUntilLook = 0;
    deadline = -Infinity;
  }
}

export function checkTime(): void {
  if (checksUntilLook > 0) {
    checksUntilLook -= 1;
    return;
  }
  checkDeadline();
  checksUntilLook = CHECKS_PER_LOOK;
}

/** Once the time is over, every check fails: code that catches one error meets the next. */
function checkDeadline(): void {
  if (performance.now() > deadline) throw new StrategyTimeLimitError();
}
