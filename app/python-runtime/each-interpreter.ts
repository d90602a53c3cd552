import { runToCompletion, type RunResult } from '../platform/run-to-completion';
import { buildPythonEnv } from './child-env';
import { APP_FILES_ROOT } from './folders';
import { getPythonCandidates, type Interpreters } from './interpreters';

export interface InterpreterWalkOptions {
  /** Timeout per interpreter. */
  timeoutMs: number;
  /** Written to the script's standard input. */
  input?: string;
  /** Kills the running script and skips the remaining interpreters. */
  signal?: AbortSignal | undefined;
  getInterpreters?: (() => Interpreters) | undefined;
}

/**
 * Runs a script with each interpreter in turn and yields the results, until the caller leaves the
 * loop. Interpreters that can't be started go to `onStartError` instead.
 */
export async function* runWithEachInterpreter(
  script: string,
  args: readonly string[],
  { timeoutMs, input, signal, getInterpreters = getPythonCandidates }: InterpreterWalkOptions,
  onStartError?: (error: unknown, interpreter: string) => void,
): AsyncGenerator<RunResult & { interpreter: string }> {
  for await (const interpreter of getInterpreters()) {
    let result: RunResult;
    try {
      const options = {
        cwd: APP_FILES_ROOT,
        env: buildPythonEnv(interpreter),
        timeoutMs,
        input,
        signal,
      };
      result = await runToCompletion(interpreter, ['-u', script, ...args], options);
    } catch (error) {
      signal?.throwIfAborted();
      onStartError?.(error, interpreter);
      continue;
    }
    yield { ...result, interpreter };
    // The app is shutting down: another process would outlive it.
    if (result.endedBySignal === 'SIGTERM' && !result.timedOut) return;
  }
}
