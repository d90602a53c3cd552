/** Runs the helper scripts that return one result and exit. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { createLineSplitter } from '../platform/line-splitter';
import type { Logger } from '../platform/logger';
import { runToCompletion, type RunResult } from '../platform/run-to-completion';
import { AppError, errorMessage } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';
import { buildPythonEnv } from './child-env';
import { getPythonCandidates, type Interpreters } from './interpreters';

/** Long enough for many years of data on a slow disk, but ends a hanging helper. */
const DEFAULT_TIMEOUT_MS = 60_000;

/** Messages for failures without a reason from the script. */
export interface ScriptFailureTexts {
  missing: string;
  /** No interpreter was found. */
  notRun: string;
  noAnswer: string;
  invalidAnswer: string;
  exited: (exitCode: number | null) => string;
  /** The result has `success: false` and no `error`. */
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
  /** Logs each interpreter that failed. */
  logger: Logger;
  /** Written to the script's standard input as JSON. */
  input?: unknown;
  /** Environment variables for this script only. */
  env?: NodeJS.ProcessEnv;
  /** On timeout, the script and its children are killed. */
  timeoutMs?: number;
  /** Tried in order until one returns a result, even a failure. */
  getInterpreters?: () => Interpreters;
  /**
   * Called per attempt. The returned function receives the lines before the result as they arrive.
   */
  startReading?: () => (line: string) => void;
}

export type ScriptAnswer = Record<string, unknown> & { success: true };

/** The script itself reported a failure, so other interpreters aren't tried. */
export class ReportedFailure extends AppError {
  readonly answer: Record<string, unknown>;

  constructor(message: string, answer: Record<string, unknown>) {
    super(message);
    this.answer = answer;
  }
}

/**
 * The result is the script's last line: a JSON object with `success`, and with `error` if that is
 * false. Without one the run has failed, whatever its exit code.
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
  for await (const interpreter of getInterpreters()) {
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
        env: buildPythonEnv(interpreter, options.env),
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
      // The script's message is more useful than that of a missing interpreter.
      if (result || !hasRun) failure = error;
      hasRun ||= result !== null;
      // If the script was killed, as on shutdown, it must not be retried.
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
