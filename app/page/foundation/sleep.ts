/*
 * Wraps `startTimer` in a promise, so async code can await a delay.
 */
import { startTimer } from './timers';

export function sleep(delayMs: number): Promise<void> {
  return new Promise((resolve) => startTimer(resolve, delayMs));
}
