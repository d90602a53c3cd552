import { existsSync } from 'node:fs';
import { startLineProcess, type LineProcess } from '../../platform/line-process';
import { APP_FILES_ROOT, buildPythonEnv } from '../../python-runtime';
import { errorMessage } from '../../shared/errors';
import { parseStreamMessage } from '../stream-messages';
import type { RealtimeStream, RealtimeStreamHandlers } from '../types';

export interface ScriptStreamOptions {
  /** Names it in errors: "YF". */
  name: string;
  script: string;
  /** Whether the script is told the length of the base bars. */
  tellsBarSize: boolean;
  /** Asked at each start, since settings change. Throws when nothing can run the script. */
  prepare: () => { interpreters: string[]; args: string[] };
  onErrorOutput: (text: string) => void;
}

/** A live feed out of a Python script that is told in lines of JSON which symbols to follow. */
export function createScriptStream(
  { name, script, tellsBarSize, prepare, onErrorOutput }: ScriptStreamOptions,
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
        // An interpreter that isn't there says so only after the next one was tried.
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
      current?.send({ action: 'subscribe', symbol, ...(tellsBarSize && { barSize }) });
    },
    unsubscribe(symbol) {
      if (!current?.isRunning) return;
      try {
        current.send({ action: 'unsubscribe', symbol });
      } catch {
        // It is ending, and its subscriptions with it.
      }
    },
    stop() {
      current?.stop();
      current = null;
    },
  };
}
