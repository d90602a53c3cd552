/** The processes that a day's server starts. */
import path from 'node:path';
import type { DayClock } from '../world/clock';
import type { Connect } from '../world/connection';
import { HelperInSteps } from './helper-in-steps';
import { startPython } from './python';

type Environment = Record<string, string | undefined>;

/** Above the ids of real processes. */
const FIRST_ID = 1_000_000_000;

const usesNetwork = (script: string) => path.basename(script).startsWith('ib_');

/** The shell that ends the helpers of a killed server, which `endAll` does here. */
const createGuard = () => {
  const ignore = () => undefined;
  return { on: ignore, unref: ignore, stdin: { on: ignore, unref: ignore, write: ignore } };
};

export function createHelpers(clock: DayClock, connect: Connect) {
  const running = new Map<number, HelperInSteps>();
  return {
    spawn: (command: string, args: readonly string[], { env = {} }: { env?: Environment }) => {
      if (command === '/bin/sh') return createGuard();
      // After `-u`.
      const [script = '', ...given] = args.slice(1);
      if (!usesNetwork(script)) return startPython(clock, { args: [script, ...given], env });
      const id = FIRST_ID + running.size;
      const helper = new HelperInSteps(id, { clock, connect, args: [script, ...given], env });
      running.set(id, helper);
      return helper;
    },

    /** `process.kill`, for the process group that each helper leads. */
    kill: (group: number, signal?: string | number): true => {
      if (!running.get(-group)?.kill(signal)) throw new Error('kill ESRCH');
      return true;
    },

    endAll(): void {
      for (const helper of running.values()) {
        helper.removeAllListeners();
        helper.kill('SIGKILL');
      }
    },
  };
}
