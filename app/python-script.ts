/** Runs the helper scripts that answer one question and end. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { createLineSplitter } from './platform/line-splitter';
import type { Logger } from './platform/logger';
import { runToCompletion, type RunResult } from './platform/run-to-completion';
import { buildPythonEnv, getPythonCandidates } from './python-runtime';
import { AppError, errorMessage } from './shared/errors';

/** Long enough for a store of many years on a slow disk; a helper that hangs must not hold more. */
const TIMEOUT_MS = 60_000;

export interface PythonScriptOptions {
  /** Told of each interpreter that failed. */
  logger: Logger;
  /** Written to the script's standard input as JSON. */
  input?: unknown;
  /** Tried in order until one answers. */
  getInterpreters?: () => string[];
  /** Called for each try; what it answers takes the lines above the script's answer as they come. */
  startReading?: () => (line: string) => void;
}

export type ScriptAnswer = Record<string, unknown> & { success: true };

/**
 * The answer is the last line that the script writes: a JSON object with `success`, and an `error`
 * where that is false. Without one the run has failed, whatever its exit code.
 */
export async function runPythonScript(
  script: string,
  args: readonly string[],
  { logger, input, getInterpreters = getPythonCandidates, startReading }: PythonScriptOptions,
): Promise<ScriptAnswer> {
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
        env: buildPythonEnv(),
        timeoutMs: TIMEOUT_MS,
        input: input === undefined ? undefined : JSON.stringify(input),
        onOutput: (text) => lines.push(text),
      });
      lines.flush();
      return readAnswer(name, result, lastLine);
    } catch (error) {
      logger.warn(`${interpreter} failed:`, errorMessage(error, 'unknown reason'));
      // What the script says counts more than that another interpreter is missing.
      if (result || !hasRun) failure = error;
      hasRun ||= result !== null;
      if (result?.timedOut) break;
    }
  }
  throw failure;
}

function readAnswer(name: string, result: RunResult, line: string): ScriptAnswer {
  const { exitCode, endedBySignal, timedOut, stderr } = result;
  if (timedOut) throw new AppError(`${name} gave no answer within ${TIMEOUT_MS / 1000} s.`);
  if (exitCode !== 0 && !line.startsWith('{')) {
    const end = endedBySignal ? `was ended by ${endedBySignal}` : `exited with code ${exitCode}`;
    throw new AppError(stderr.trim() || line || `${name} ${end}`);
  }
  if (!line) throw new AppError(`${name} gave no answer.`);
  const answer = JSON.parse(line) as Partial<ScriptAnswer> | null;
  if (exitCode !== 0 || answer?.success !== true) {
    throw new AppError(errorMessage(answer?.['error'], `${name} reported failure.`));
  }
  return answer as ScriptAnswer;
}
