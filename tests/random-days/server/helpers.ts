/** The processes that a day's server starts. */
import type { SpawnOptions } from 'node:child_process';
import path from 'node:path';
import type { Connect } from '../brokers/ib/gateway-socket';
import type { DayClock } from '../world/clock';
import { HelperInSteps } from './helper-in-steps';
import { startPython } from './python';

/** Above the ids of real processes. */
const FIRST_ID = 1_000_000_000;

/** The shell that ends the helpers of a killed server, which `endAll` does here. */
const createGuard = () => {
  const ignore = () => undefined;
  return { on: ignore, unref: ignore, stdin: { on: ignore, unref: ignore, write: ignore } };
};

export function createHelpers(clock: DayClock, connect: Connect) {
  const running = new Map<number, HelperInSteps>();
  return {
    /** Its first argument is `-u`. */
    spawn: (command: string, [, ...args]: string[], { env = {} }: SpawnOptions) => {
      if (command === '/bin/sh') return createGuard();
      const usesNetwork = /^(ib|stream)_/.test(path.basename(args[0]!));
      if (!usesNetwork) return startPython(clock, { args, env });
      const id = FIRST_ID + running.size;
      const helper = new HelperInSteps(id, clock, { connect, args, env });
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
