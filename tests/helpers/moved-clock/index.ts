import { readFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';

const clockFile = path.join(import.meta.dirname, 'clock.js');

/** Starts a clock at the instant `from`, shared by Node processes, Python scripts and pages. */
export function startMovedClock(from: number, speed = 1) {
  const clock = { from, startedAt: Date.now(), speed };
  return {
    now: () => Math.floor(from + (Date.now() - clock.startedAt) * speed),
    /** For a process and all that it starts. */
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
