import { readFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { runInThisContext } from 'node:vm';
import { etDateOf, etToInstant } from '../../../app/shared/market-time';

const HALF_DAY_MS = 12 * 3_600_000;
const clockFile = path.join(import.meta.dirname, 'clock.js');

/** Starts a clock at the instant `from`, shared by Node processes, Python scripts and pages. */
export function startMovedClock(from: number, speed = 1) {
  const clock = { from, startedAt: Date.now(), speed };
  return {
    now: () => Math.floor(from + (Date.now() - clock.startedAt) * speed),
    /** Environment variables for a process and its children. */
    env: {
      MOVED_CLOCK: JSON.stringify(clock),
      NODE_OPTIONS: `--import ${pathToFileURL(clockFile).href}`,
      PYTHONPATH: import.meta.dirname,
    },
    /** For `page.addInitScript`. */
    script: `globalThis.movedClock = ${JSON.stringify(clock)};\n${readFileSync(clockFile, 'utf8')}`,
  };
}

export type MovedClock = ReturnType<typeof startMovedClock>;

/**
 * Sets this test file's clock back to the last noon in New York, and returns the settings for the
 * server and a page. For tests that need bars of today, which don't exist just after midnight.
 */
export function startMiddayClock() {
  const noon = etToInstant(etDateOf(Date.now() - HALF_DAY_MS)!, '12:00')!;
  const { env, script } = startMovedClock(noon);
  runInThisContext(script);
  return { env, script };
}
