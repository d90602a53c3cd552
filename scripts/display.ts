/*
 * Finds out whether a window could be shown by connecting to the display server that the
 * environment names. X is tried first, then Wayland.
 */
import { connect, type NetConnectOpts } from 'node:net';
import path from 'node:path';

const CONNECT_TIMEOUT_MS = 2_000;

/** Where X listens, for a display such as `:0`, `:1.0` or `localhost:10.0`. */
function locateX(display: string): NetConnectOpts | null {
  // `localhost:10.0` gives host `localhost` and port 6010; `:0` has no host and gives the socket
  // `/tmp/.X11-unix/X0`.
  const [, host, number] = /^(.*):(\d+)(?:\.\d+)?$/.exec(display) ?? [];
  if (number === undefined) return null;
  return host && host !== 'unix'
    ? { host, port: 6000 + Number(number) }
    : { path: `/tmp/.X11-unix/X${number}` };
}

function isListening(address: NetConnectOpts): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => end(true));
    const end = (result: boolean): void => {
      socket.destroy();
      resolve(result);
    };
    socket.on('error', () => end(false));
    // A host that never answers raises no error for a long time, so silence counts as no display
    // after two seconds.
    socket.setTimeout(CONNECT_TIMEOUT_MS, () => end(false));
  });
}

/** Whether a display responds: the variables may outlive it, as in a terminal multiplexer. */
export async function canShowWindows(env: NodeJS.ProcessEnv): Promise<boolean> {
  if (process.platform !== 'linux') return true;
  const x = env['DISPLAY'] ? locateX(env['DISPLAY']) : null;
  if (x && (await isListening(x))) return true;
  const wayland = env['WAYLAND_DISPLAY'];
  // `path.resolve` lets an absolute `WAYLAND_DISPLAY` replace the runtime folder, while a bare
  // name is looked up inside it.
  return (
    Boolean(wayland) &&
    isListening({ path: path.resolve(env['XDG_RUNTIME_DIR'] ?? '/run', wayland!) })
  );
}
