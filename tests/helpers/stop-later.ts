import { onTestFinished } from 'vitest';

/** Returns a running server or stand-in, and stops it when the current test ends. */
export function stopLater<Running extends { stop(): unknown }>(running: Running): Running {
  onTestFinished(async () => void (await running.stop()));
  return running;
}
