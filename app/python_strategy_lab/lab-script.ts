/** Runs `backtest.py` or `live_eval.py`, whose whole output is one JSON object. */
import { runWithEachInterpreter, type InterpreterWalkOptions } from '../python-runtime';
import type { TextCode } from '../shared/coded-texts';
import { AppError } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';

interface LabScriptOptions extends InterpreterWalkOptions {
  /** Characters of the script's output that a failure quotes. */
  maxQuotedChars: number;
  texts: { noInterpreter: string; noOutput: (exitCode: number | null) => string; notJson: string };
}

/**
 * Ignores the exit code. Tries the next interpreter only when one can't be started: the user's
 * code must not run twice.
 */
export async function runLabScript(
  script: string,
  args: readonly string[],
  { maxQuotedChars, texts, ...options }: LabScriptOptions,
): Promise<Record<string, unknown>> {
  let failure: unknown = new AppError(texts.noInterpreter);
  const runs = runWithEachInterpreter(script, args, options, (error) => (failure = error));
  for await (const { stdout, stderr, exitCode, timedOut } of runs) {
    const output = stdout.trim();
    const reply = parseJsonRecord(output);
    if (reply) return reply;
    if (output) throw new AppError(`${texts.notJson} ${output.slice(0, maxQuotedChars)}`);
    const timeout = timedOut ? `Timed out after ${options.timeoutMs / 1000} s. ` : '';
    const message = `${texts.noOutput(exitCode)} ${timeout}${stderr.slice(0, maxQuotedChars)}`;
    throw new AppError(message, timedOut ? { code: 'STRATEGY_TOO_SLOW' satisfies TextCode } : {});
  }
  throw failure;
}
