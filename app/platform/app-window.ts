/** Whether the app has a window of its own, which runs the user's strategies. */

const WINDOW_VARIABLE = 'NIMBREL_WINDOW_PID';

/** Called by the desktop process before it loads the server. */
export function noteAppWindow(): void {
  process.env[WINDOW_VARIABLE] = String(process.pid);
}

/** Whether the server runs in the desktop process. Child processes inherit the variable in vain. */
export const hasAppWindow = (): boolean => process.env[WINDOW_VARIABLE] === String(process.pid);
