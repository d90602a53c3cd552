import { existsSync, readFileSync } from 'node:fs';

/** Tests use it to check that no process is left. Throws for an invalid process id. */
export function isProcessAlive(pid: number): boolean {
  if (!Number.isInteger(pid) || pid <= 0) throw new Error(`${pid} is no process id.`);
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  // In containers, an orphaned process can remain as a zombie.
  const state = `/proc/${pid}/stat`;
  return !existsSync(state) || !/^\d+ \(.*\) Z/s.test(readFileSync(state, 'utf8'));
}
