/** Runs before every test file, in Node and in the browser. */
import { vi } from 'vitest';
import { WAIT_TIMEOUT_MS } from './wait-timeout';

declare const window:
  | (Record<'localStorage' | 'sessionStorage', { clear(): void }> & {
      document: { body: { replaceChildren(): void } };
    })
  | undefined;

// Vitest has no setting for this default. Its 1 s is too short to start Python on a busy machine.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, {
    timeout: WAIT_TIMEOUT_MS,
    ...(typeof options === 'number' ? { timeout: options } : options),
  });

// Test files that share a process or browser also share what the previous one left behind.
vi.useRealTimers();
vi.restoreAllMocks();
vi.unstubAllEnvs();
vi.unstubAllGlobals();
if (typeof window !== 'undefined') {
  window.localStorage.clear();
  window.sessionStorage.clear();
  // A dialog left open would take all clicks.
  window.document.body.replaceChildren();
}
