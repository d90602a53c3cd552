/** Runs the helper scripts that answer one question and end. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { createLineSplitter } from '../platform/line-splitter';
import type { Logger } from '../platform/logger';
import { runToCompletion, type RunResult } from '../platform/run-to-completion';
import { AppError, errorMessage } from '../shared/errors';
import { buildPythonEnv } from './child-env';
import { getPythonCandidates } from './interpreters';

/** Long enough for a store of many years on a slow disk; a helper that hangs must not hold more. */
const DEFAULT_TIMEOUT_MS = 60_000;

export interface PythonScriptOptions {
  /** Told of each interpreter that failed. */
  logger: Logger;
  /** Written to the script's standard input as JSON. */
  input?: unknown;
  /** For the script alone. */
  env?: NodeJS.ProcessEnv;
  /** When it passes, the script ends with all that it started. */
  timeoutMs?: number;
  /** Tried in order until one answers, be it with a failure. */
  getInterpreters?: () => string[];
  /** Called for each try; what it answers takes the lines above the script's answer as they come. */
  startReading?: () => (line: string) => void;
}

export type ScriptAnswer = Record<string, unknown> & { success: true };

/** The script has answered, and says itself that it failed: no other interpreter would change that. */
class ReportedFailure extends AppError {}

/**
 * The answer is the last line that the script writes: a JSON object with `success`, and an `error`
 * where that is false. Without one the run has failed, whatever its exit code.
 */
export async function runPythonScript(
  script: string,
  args: readonly string[],
  options: PythonScriptOptions,
): Promise<ScriptAnswer> {
  const { logger, input, getInterpreters = getPythonCandidates, startReading } = options;
  const { timeoutMs = DEFAULT_TIMEOUT_MS } = options;
  const name = path.basename(script);
  if (!existsSync(script)) throw new AppError(`${name} not found.`);
  let failure: unknown = new AppError(`Unable to run ${name}.`);
  let hasRun = false;
  for (const interpreter of getInterpreters()) {
    let result: RunResult | null = null;
    let lastLine = '';
    const readLine = startReading?.();
    const lines = createLineSplitter((line) => {
      if (lastLine) readLine?.(lastLine);
      lastLine = line;
    });
    try {
      result = await runToCompletion(interpreter, ['-u', script, ...args], {
        cwd: path.dirname(script),
        env: buildPythonEnv(options.env),
        timeoutMs,
        input: input === undefined ? undefined : JSON.stringify(input),
        onOutput: (text) => lines.push(text),
      });
      lines.flush();
      if (result.timedOut) {
        throw new AppError(`${name} gave no answer within ${timeoutMs / 1000} s.`);
      }
      return readAnswer(name, result, lastLine);
    } catch (error) {
      logger.warn(`${interpreter} failed:`, errorMessage(error, 'unknown reason'));
      // What the script says counts more than that another interpreter is missing.
      if (result || !hasRun) failure = error;
      hasRun ||= result !== null;
      // Whoever ends a script, as the app does when it stops, wants no other run of it.
      const isStopped = result?.timedOut || result?.endedBySignal === 'SIGTERM';
      if (isStopped || error instanceof ReportedFailure) break;
    }
  }
  throw failure;
}

function readAnswer(name: string, result: RunResult, line: string): ScriptAnswer {
  const { exitCode, endedBySignal, stderr } = result;
  if (exitCode !== 0 && !line.startsWith('{')) {
    const end = endedBySignal ? `was ended by ${endedBySignal}` : `exited with code ${exitCode}`;
    throw new AppError(stderr.trim() || line || `${name} ${end}`);
  }
  if (!line) throw new AppError(`${name} gave no answer.`);
  const answer = JSON.parse(line) as Partial<ScriptAnswer> | null;
  if (exitCode !== 0 || answer?.success !== true) {
    throw new ReportedFailure(errorMessage(answer?.['error'], `${name} reported failure.`));
  }
  return answer as ScriptAnswer;
}
