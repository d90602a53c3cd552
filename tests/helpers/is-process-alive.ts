import { existsSync, readFileSync } from 'node:fs';

/** For tests that nothing is left behind. Fails on what is no process id. */
export function isProcessAlive(pid: number): boolean {
  if (!Number.isInteger(pid) || pid <= 0) throw new Error(`${pid} is no process id.`);
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  // An ended process whose parent is gone can stay listed as a zombie, in containers for ever.
  const state = `/proc/${pid}/stat`;
  return !existsSync(state) || !/^\d+ \(.*\) Z/s.test(readFileSync(state, 'utf8'));
}
