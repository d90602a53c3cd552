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
  /** Called at each start, since settings change. Rejects if no interpreter can run the script. */
  prepare: () => Promise<{ interpreter: string; args: string[] }>;
  onErrorOutput: (text: string) => void;
}

/** From a start until the process has ended. */
interface Run {
  /** Undefined while an interpreter is looked for. */
  process?: LineProcess;
  /** Commands that wait for the process. */
  waiting: object[];
}

/** A live feed from a Python script that receives its subscriptions as JSON lines. */
export function createScriptStream(
  { name, script, sendsBarSize, prepare, onErrorOutput }: ScriptStreamOptions,
  { onMessage, onError, onExit }: RealtimeStreamHandlers,
): RealtimeStream {
  let current: Run | null = null;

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

  async function launch(run: Run): Promise<void> {
    try {
      if (!existsSync(script)) throw new Error(`${name} realtime streaming script not found.`);
      const { interpreter, args } = await prepare();
      if (run !== current) return;
      run.process = startLineProcess(interpreter, ['-u', script, ...args], {
        cwd: APP_FILES_ROOT,
        env: buildPythonEnv(interpreter),
        onLine: readLine,
        onErrorOutput,
        onError,
        onExit,
      });
      if (!run.process.isRunning) throw new Error(`${interpreter} could not be started.`);
      for (const command of run.waiting) run.process.send(command);
    } catch (error) {
      if (run !== current) return;
      current = null;
      onExit({ code: null, signal: null, reason: errorMessage(error, 'unknown reason') });
    }
  }

  const isRunning = () => current !== null && (current.process?.isRunning ?? true);

  function start(): void {
    if (isRunning()) return;
    current = { waiting: [] };
    void launch(current);
  }

  function send(command: object): void {
    if (current?.process) current.process.send(command);
    else current?.waiting.push(command);
  }

  return {
    isRunning,
    start,
    subscribe(symbol, barSize) {
      start();
      send({ action: 'subscribe', symbol, ...(sendsBarSize && { barSize }) });
    },
    unsubscribe(symbol) {
      if (!isRunning()) return;
      try {
        send({ action: 'unsubscribe', symbol });
      } catch {
        // The process is exiting, which ends its subscriptions.
      }
    },
    stop() {
      current?.process?.stop();
      current = null;
    },
  };
}
