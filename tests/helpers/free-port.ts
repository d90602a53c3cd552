import { randomInt } from 'node:crypto';
import { isPortFree } from '../../app/platform/listening';

/**
 * Below the range from which the system assigns ports: one from there could go to any other socket
 * before the process that it is meant for has started. Each test process begins at its own place.
 */
let nextPort = randomInt(12_000, 31_000);

/** Returns a port on which nothing listens, and never the same one twice. */
export async function findFreePort(): Promise<number> {
  for (;;) {
    const port = nextPort++;
    if (await isPortFree(port)) return port;
  }
}
