/** Set by `npm start` and the demo to their own process id. */
export const LAUNCHER_VARIABLE = 'NIMBREL_LAUNCHER_PID';

const CHECK_MS = 500;

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** Shuts this process down once its launcher is gone: one that is killed can't pass that on. */
export function endWithLauncher(): void {
  const launcher = Number(process.env[LAUNCHER_VARIABLE]);
  // What this process starts has another parent.
  delete process.env[LAUNCHER_VARIABLE];
  if (!launcher) return;
  const { ppid } = process;
  const timer = setInterval(() => {
    // A dead process answers signals until it is reaped, but its children are adopted at once.
    if (process.ppid === ppid && isAlive(launcher)) return;
    clearInterval(timer);
    process.kill(process.pid, 'SIGTERM');
  }, CHECK_MS).unref();
}
