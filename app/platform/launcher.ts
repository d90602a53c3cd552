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

/** Shuts this process down once its launcher is gone: a killed launcher can't forward a signal. */
export function endWithLauncher(): void {
  const launcher = Number(process.env[LAUNCHER_VARIABLE]);
  // Child processes must not inherit it: their parent is this process.
  delete process.env[LAUNCHER_VARIABLE];
  if (!launcher) return;
  const { ppid } = process;
  const timer = setInterval(() => {
    // A zombie still accepts signals until it is reaped, but its children are reparented at once.
    if (process.ppid === ppid && isAlive(launcher)) return;
    clearInterval(timer);
    process.kill(process.pid, 'SIGTERM');
  }, CHECK_MS).unref();
}
