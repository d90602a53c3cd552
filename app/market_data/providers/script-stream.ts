import { existsSync } from 'node:fs';
import { startLineProcess, type LineProcess } from '../../platform/line-process';
import { APP_FILES_ROOT, buildPythonEnv } from '../../python-runtime';
import { errorMessage } from '../../shared/errors';
import { parseStreamMessage } from '../stream-messages';
import type { RealtimeStream, RealtimeStreamHandlers } from '../types';

export interface ScriptStreamOptions {
  /** Short name for error messages, such as "YF". */
  name: string;
  script: string;
  /** Whether subscriptions include the length of the base bars. */
  sendsBarSize: boolean;
  /** Called at each start, since settings change. Throws if no interpreter can run the script. */
  prepare: () => { interpreters: string[]; args: string[] };
  onErrorOutput: (text: string) => void;
}

/** A live feed from a Python script that receives its subscriptions as JSON lines. */
export function createScriptStream(
  { name, script, sendsBarSize, prepare, onErrorOutput }: ScriptStreamOptions,
  { onMessage, onError, onExit }: RealtimeStreamHandlers,
): RealtimeStream {
  let current: LineProcess | null = null;

  function readLine(line: string): void {
    let message;
    try {
      message = parseStreamMessage(line);
    } catch (error) {
      const reason = errorMessage(error, 'unknown reason');
      throw new Error(`Failed to parse ${name} stream line: ${reason}`, { cause: error });
    }
    if (message) onMessage(message);
  }

  function launch(interpreter: string, args: string[]): LineProcess {
    const launched = startLineProcess(interpreter, ['-u', script, ...args], {
      cwd: APP_FILES_ROOT,
      env: buildPythonEnv(),
      onLine: readLine,
      onErrorOutput,
      onError(error) {
        // A missing interpreter emits its error only after the next one was tried.
        if (launched === current) onError(error);
      },
      onExit,
    });
    return launched;
  }

  function start(): void {
    if (current?.isRunning) return;
    if (!existsSync(script)) throw new Error(`${name} realtime streaming script not found.`);
    const { interpreters, args } = prepare();
    for (const interpreter of interpreters) {
      current = launch(interpreter, args);
      if (current.isRunning) return;
    }
    throw new Error(`Failed to start ${name} realtime stream process.`);
  }

  return {
    isRunning: () => current?.isRunning ?? false,
    start,
    subscribe(symbol, barSize) {
      start();
      current?.send({ action: 'subscribe', symbol, ...(sendsBarSize && { barSize }) });
    },
    unsubscribe(symbol) {
      if (!current?.isRunning) return;
      try {
        current.send({ action: 'unsubscribe', symbol });
      } catch {
        // The process is exiting, which ends its subscriptions.
      }
    },
    stop() {
      current?.stop();
      current = null;
    },
  };
}
