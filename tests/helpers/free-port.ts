import { randomInt } from 'node:crypto';
import { isPortFree } from '../../app/platform/listening';

/**
 * Below the system's ephemeral ports, because another socket could get one of those before the
 * tested process starts. Each test process begins at another port.
 */
let nextPort = randomInt(12_000, 31_000);

/** Returns a free port, and never the same one twice. */
export async function findFreePort(): Promise<number> {
  for (;;) {
    const port = nextPort++;
    if (await isPortFree(port)) return port;
  }
}
