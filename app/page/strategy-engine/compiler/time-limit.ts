/** Longer than any proper evaluation, and too short to block the page noticeably. */
export const CODE_TIMEOUT_MS = 250;

export class StrategyTimeLimitError extends Error {
  override name = 'StrategyTimeLimitError';

  constructor() {
    super(`Strategy code ran for more than ${CODE_TIMEOUT_MS} ms and was stopped.`);
  }
}

// Reading the clock costs as much as one step of a short loop.
const CHECKS_PER_CLOCK_READ = 64;
let checksUntilClockRead = 0;
let deadline = -Infinity;

/**
 * Runs strategy code. It can't be interrupted from outside, so its loops and functions call
 * `checkTime`. Whatever continues after the run, such as an async function, fails at its first
 * check.
 */
export function runWithTimeLimit<Result>(run: () => Result): Result {
  checksUntilClockRead = 0;
  deadline = performance.now() + CODE_TIMEOUT_MS;
  try {
    const result = run();
    // The code may have caught the error itself, or spent its time in one long call.
    checkDeadline();
    return result;
  } finally {
    checksUntilClockRead = 0;
    deadline = -Infinity;
  }
}

export function checkTime(): void {
  if (checksUntilClockRead > 0) {
    checksUntilClockRead -= 1;
    return;
  }
  checkDeadline();
  checksUntilClockRead = CHECKS_PER_CLOCK_READ;
}

/** After the deadline every check throws, so code that catches one error runs into the next. */
function checkDeadline(): void {
  if (performance.now() > deadline) throw new StrategyTimeLimitError();
}
