import { runToCompletion, type RunResult } from '../platform/run-to-completion';
import { buildPythonEnv } from './child-env';
import { APP_FILES_ROOT } from './folders';
import { getPythonCandidates } from './interpreters';

export interface InterpreterWalkOptions {
  /** For each interpreter separately. */
  timeoutMs: number;
  /** Written to the script's standard input. */
  input?: string;
  /** Ends the run, and the walk with it. */
  signal?: AbortSignal | undefined;
  getInterpreters?: (() => string[]) | undefined;
}

/**
 * Runs a script with one interpreter after the other and yields each run, until the caller has what
 * it needs and leaves the loop. Interpreters that can't be started go to `onStartError` instead.
 */
export async function* runWithEachInterpreter(
  script: string,
  args: readonly string[],
  { timeoutMs, input, signal, getInterpreters = getPythonCandidates }: InterpreterWalkOptions,
  onStartError?: (error: unknown, interpreter: string) => void,
): AsyncGenerator<RunResult & { interpreter: string }> {
  for (const interpreter of getInterpreters()) {
    let result: RunResult;
    try {
      const options = { cwd: APP_FILES_ROOT, env: buildPythonEnv(), timeoutMs, input, signal };
      result = await runToCompletion(interpreter, ['-u', script, ...args], options);
    } catch (error) {
      signal?.throwIfAborted();
      onStartError?.(error, interpreter);
      continue;
    }
    yield { ...result, interpreter };
    // The app is shutting down: another run would outlive it.
    if (result.endedBySignal === 'SIGTERM' && !result.timedOut) return;
  }
}
