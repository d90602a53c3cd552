import { parseArgs } from 'node:util';

interface Options {
  port: number | undefined;
  /** Equal seeds give equal prices. */
  seed: number | undefined;
  folder: string | undefined;
  alwaysOpen: boolean | undefined;
}

/**
 * Runs a stand-in as its own process, with the options of the command line. Prints what `describe`
 * returns as one line of JSON.
 */
export async function runAlone<StandIn extends { stop: () => Promise<unknown> }>(
  start: (options: Options) => Promise<StandIn>,
  describe: (standIn: StandIn) => object,
): Promise<void> {
  const { values } = parseArgs({
    options: {
      port: { type: 'string' },
      seed: { type: 'string' },
      folder: { type: 'string' },
      'always-open': { type: 'boolean' },
    },
  });
  const { port, seed, folder } = values;
  const standIn = await start({
    port: port ? Number(port) : undefined,
    seed: seed ? Number(seed) : undefined,
    folder,
    alwaysOpen: values['always-open'],
  });
  console.log(JSON.stringify(describe(standIn)));

  const end = () => void standIn.stop().then(() => process.exit(0));
  process.once('SIGINT', end);
  process.once('SIGTERM', end);
  // If started with an IPC channel, it exits with its parent, even after a crash.
  process.once('disconnect', end);
}
