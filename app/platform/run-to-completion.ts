import type { Readable } from 'node:stream';
import {
  endProcess,
  FORCED_END_MS,
  LAST_OUTPUT_MS,
  startProcess,
  wasEnded,
  whenEnded,
  type StartOptions,
} from './child-process';
import { MAX_TIMER_MS } from './max-timer';

/** In characters. A string can't grow beyond some 536 million. */
const MAX_OUTPUT = 100_000_000;

export interface RunOptions extends Pick<StartOptions, 'cwd' | 'env'> {
  /** On timeout, the process tree is killed. */
  timeoutMs: number;
  /** Written to stdin, which is then closed. Without it the process has no stdin. */
  input?: string | undefined;
  /** Kills the process too; the run then rejects with the signal's reason. */
  signal?: AbortSignal | undefined;
  /** Receives output as it arrives, in chunks that may end mid-line. */
  onOutput?: (text: string) => void;
  /** Characters kept of each output stream; what comes after them is dropped. */
  maxOutput?: number;
}

export interface RunResult {
  /** Null when a signal ended the process, except on Windows. */
  exitCode: number | null;
  /** Also set when we ended the process and it exited with a code of its own. */
  endedBySignal: NodeJS.Signals | null;
  timedOut: boolean;
  stdout: string;
  stderr: string;
}

/**
 * Runs a process until it exits. Rejects when it can't be spawned (`code` is `ENOENT` for a missing
 * command) or is aborted. A timeout and any exit code are results, for the caller to judge.
 */
export async function runToCompletion(
  command: string,
  args: readonly string[],
  options: RunOptions,
): Promise<RunResult> {
  const { cwd, env, input, signal, maxOutput = MAX_OUTPUT } = options;
  signal?.throwIfAborted();
  const child = startProcess(command, args, {
    cwd,
    env,
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
  });
  /** Aborts the run, on the caller's signal or on an error in `onOutput`. */
  const failure = new AbortController();
  const stdout = collect(child.stdout, maxOutput);
  const stderr = collect(child.stderr, maxOutput);
  child.stdout?.on('data', (text: string) => {
    try {
      options.onOutput?.(text);
    } catch (error) {
      failure.abort(error);
    }
  });
  child.stdin?.end(input);

  let timedOut = false;
  let limit: NodeJS.Timeout | undefined;
  const onAbort = (): void => failure.abort(signal?.reason);
  signal?.addEventListener('abort', onAbort, { once: true });
  const stopped = new Promise<void>((resolve) => {
    const stop = (): void => {
      endProcess(child);
      // A process that survives being killed must not block its caller.
      setTimeout(resolve, FORCED_END_MS + LAST_OUTPUT_MS).unref();
    };
    failure.signal.addEventListener('abort', stop);
    limit = setTimeout(
      () => {
        timedOut = true;
        stop();
      },
      Math.min(options.timeoutMs, MAX_TIMER_MS),
    );
  });
  try {
    await Promise.race([whenEnded(child), stopped]);
  } finally {
    clearTimeout(limit);
    signal?.removeEventListener('abort', onAbort);
    child.stdout?.destroy();
    child.stderr?.destroy();
  }
  failure.signal.throwIfAborted();
  const { exitCode, signalCode } = child;
  return {
    exitCode,
    endedBySignal: signalCode ?? (exitCode !== 0 && wasEnded(child) ? 'SIGTERM' : null),
    timedOut,
    stdout: stdout.text,
    stderr: stderr.text,
  };
}

function collect(stream: Readable | null, maxLength: number): { text: string } {
  const collected = { text: '' };
  // The stream's decoder handles multi-byte characters that span two chunks.
  stream?.setEncoding('utf8').on('data', (text: string) => {
    collected.text += text.slice(0, maxLength - collected.text.length);
  });
  return collected;
}
