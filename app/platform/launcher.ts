import { isProcessAlive } from './process-alive';

/** Set by `npm start` and the demo to their own process id. */
export const LAUNCHER_VARIABLE = 'NIMBREL_LAUNCHER_PID';

/** Sent by a launcher that has no signals: on Windows they kill instead of asking. */
export const END_MESSAGE = 'end';

const CHECK_MS = 500;

/** As a signal would, which Windows can't send. */
function shutDown(): void {
  if (!process.emit('SIGTERM', 'SIGTERM')) process.exit();
}

/**
 * Shuts this process down when its launcher says so, and once the launcher is gone: a killed one
 * can't forward a signal.
 */
export function endWithLauncher(): void {
  process.on('message', (message) => {
    if (message === END_MESSAGE) shutDown();
  });
  // The launcher's channel alone must not keep this process alive.
  process.channel?.unref();
  const launcher = Number(process.env[LAUNCHER_VARIABLE]);
  // Child processes must not inherit it: their parent is this process.
  delete process.env[LAUNCHER_VARIABLE];
  if (!launcher) return;
  const { ppid } = process;
  const timer = setInterval(() => {
    // A zombie still accepts signals until it is reaped, but its children are reparented at once.
    if (process.ppid === ppid && isProcessAlive(launcher)) return;
    clearInterval(timer);
    shutDown();
  }, CHECK_MS).unref();
}
