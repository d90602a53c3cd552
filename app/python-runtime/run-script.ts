/** Runs the helper scripts that answer one question and end. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { createLineSplitter } from '../platform/line-splitter';
import type { Logger } from '../platform/logger';
import { runToCompletion, type RunResult } from '../platform/run-to-completion';
import { AppError, errorMessage } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';
import { buildPythonEnv } from './child-env';
import { getPythonCandidates } from './interpreters';

/** Long enough for a store of many years on a slow disk; a helper that hangs must not hold more. */
const DEFAULT_TIMEOUT_MS = 60_000;

/** What a run fails with where the script gives no reason of its own. */
export interface ScriptFailureTexts {
  missing: string;
  /** There was no interpreter to try. */
  notRun: string;
  noAnswer: string;
  invalidAnswer: string;
  exited: (exitCode: number | null) => string;
  /** The answer has `success` false and no `error`. */
  unsuccessful: string;
}

function getDefaultTexts(name: string): ScriptFailureTexts {
  return {
    missing: `${name} not found.`,
    notRun: `Unable to run ${name}.`,
    noAnswer: `${name} gave no answer.`,
    invalidAnswer: `${name} returned invalid JSON.`,
    exited: (exitCode) => `${name} exited with code ${exitCode}`,
    unsuccessful: `${name} reported failure.`,
  };
}

export interface PythonScriptOptions {
  failureTexts?: Partial<ScriptFailureTexts>;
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
export class ReportedFailure extends AppError {
  readonly answer: Record<string, unknown>;

  constructor(message: string, answer: Record<string, unknown>) {
    super(message);
    this.answer = answer;
  }
}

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
  const texts = { ...getDefaultTexts(name), ...options.failureTexts };
  if (!existsSync(script)) throw new AppError(texts.missing);
  let failure: unknown = new AppError(texts.notRun);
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
      return readAnswer(name, result, lastLine, texts);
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

function readAnswer(
  name: string,
  result: RunResult,
  line: string,
  texts: ScriptFailureTexts,
): ScriptAnswer {
  const { exitCode, endedBySignal, stderr } = result;
  if (exitCode !== 0 && !line.startsWith('{')) {
    const end = endedBySignal ? `${name} was ended by ${endedBySignal}` : texts.exited(exitCode);
    throw new AppError(stderr.trim() || line || end);
  }
  if (!line) throw new AppError(texts.noAnswer);
  const answer = parseJsonRecord(line);
  if (!answer) throw new AppError(texts.invalidAnswer);
  if (exitCode !== 0 || answer['success'] !== true) {
    throw new ReportedFailure(errorMessage(answer['error'], texts.unsuccessful), answer);
  }
  return answer as ScriptAnswer;
}
