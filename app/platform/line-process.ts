import path from 'node:path';
import { endProcess, startProcess, whenEnded, type StartOptions } from './child-process';
import { createLineSplitter } from './line-splitter';

export interface LineProcessOptions extends Pick<StartOptions, 'cwd' | 'env'> {
  /**
   * Receives each trimmed, non-blank line of stdout. If it throws, the error goes to `onError` and
   * reading continues.
   */
  onLine: (line: string) => void;
  /** Receives stderr as it arrives. */
  onErrorOutput?: (text: string) => void;
  /** The process could not be started, its standard input failed, or a line could not be handled. */
  onError: (error: Error) => void;
  /** After the last line. Not called for a process that could not be started. */
  onExit: (exit: { code: number | null; signal: NodeJS.Signals | null }) => void;
}

export interface LineProcess {
  /** False at once when the command could not be started, and as soon as the process has ended. */
  readonly isRunning: boolean;
  /** Writes a value as one line of JSON. Throws when the process accepts no more input. */
  send(value: unknown): void;
  /** Terminates the process tree; `onExit` follows. */
  stop(): void;
}

/** Starts a long-lived helper that communicates in JSON lines. */
export function startLineProcess(
  command: string,
  args: readonly string[],
  { cwd, env, onLine, onErrorOutput, onError, onExit }: LineProcessOptions,
): LineProcess {
  const child = startProcess(command, args, { cwd, env, stdio: 'pipe' });
  const lines = createLineSplitter((line) => {
    try {
      onLine(line);
    } catch (error) {
      onError(error instanceof Error ? error : new Error(String(error)));
    }
  });
  const isRunning = () =>
    child.pid !== undefined && child.exitCode === null && child.signalCode === null;

  child.stdout?.setEncoding('utf8').on('data', (text: string) => lines.push(text));
  child.stderr?.setEncoding('utf8').on('data', (text: string) => onErrorOutput?.(text));
  child.stdin?.on('error', (error) => {
    if (isRunning()) onError(error);
  });
  whenEnded(child).then(() => onExit({ code: child.exitCode, signal: child.signalCode }), onError);

  return {
    get isRunning() {
      return isRunning();
    },
    send(value) {
      if (!isRunning() || !child.stdin?.writable) {
        throw new Error(`${path.basename(command)} takes no more input.`);
      }
      child.stdin.write(`${JSON.stringify(value)}\n`);
    },
    stop: () => endProcess(child),
  };
}
