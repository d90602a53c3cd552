import { runToCompletion, type RunResult } from '../../platform/run-to-completion';
import { APP_FILES_ROOT, buildChildProcessEnv } from '../../python-runtime';
import type { AiProviderId } from '../../shared/ai-providers';
import { errorMessage } from '../../shared/errors';
import { extractStderrTail } from '../output-tail';
import { AiProviderError } from '../provider-error';
import type { AiPromptRequest } from '../types';

type ErrorParser = NonNullable<AiPromptRequest['parseProcessError']>;

export interface ToolRun {
  provider: AiProviderId;
  /** As the user knows the tool. */
  name: string;
  command: string;
  args: string[];
  /** Written to the standard input. */
  input?: string;
  timeoutMs: number;
  request: AiPromptRequest;
}

export interface ToolAnswer {
  text: string;
  stderrTail: string | null;
  command: string;
}

export function getTimeoutMs({ timeoutMs = 0 }: AiPromptRequest, ofTheTool: number): number {
  return Number.isFinite(timeoutMs) && timeoutMs > 0 ? timeoutMs : ofTheTool;
}

/** Runs the tool to its end. A time-out and any exit code are results, for the caller to judge. */
export async function runTool(run: ToolRun): Promise<RunResult> {
  const { provider, name, command, args, input, timeoutMs, request } = run;
  const { model, signal } = request;
  const env = buildChildProcessEnv();
  try {
    const options = { cwd: APP_FILES_ROOT, env, timeoutMs, input, signal };
    return await runToCompletion(command, args, options);
  } catch (error) {
    if (signal?.aborted) {
      throw new AiProviderError('AI request was cancelled', {
        provider,
        model,
        details: 'Request aborted by caller.',
        httpStatus: 499,
        aborted: true,
      });
    }
    const reason = errorMessage(error, 'unknown reason');
    throw new AiProviderError(`Failed to start ${name} CLI: ${reason}`, {
      provider,
      model,
      details: `${reason}. Tried command: ${command}`,
      cause: error,
    });
  }
}

/** Why a run ended without an answer. Of a failed one, `investigate` may know more. */
export function explainFailure(
  { provider, name, timeoutMs, request: { model } }: ToolRun,
  output: RunResult,
  investigate?: (details: string) => ReturnType<ErrorParser> | undefined,
): AiProviderError {
  const { exitCode, timedOut, stdout, stderr } = output;
  // Where a tool usually tells what went wrong.
  const lastWords = extractStderrTail(stderr) ?? extractStderrTail(stdout) ?? undefined;
  const about = { provider, model, output, details: lastWords };
  if (timedOut) {
    const message = `${provider} request timed out after ${timeoutMs}ms`;
    return new AiProviderError(message, { ...about, httpStatus: 504, timedOut });
  }
  if (exitCode === 0) {
    const details = lastWords ?? 'No output was written.';
    const message = `${name} returned an empty response`;
    return new AiProviderError(message, { ...about, details, httpStatus: 502 });
  }
  const details = lastWords ?? `exit_code=${exitCode}`;
  const findings = investigate?.(details);
  return new AiProviderError(`${name} exited with code ${exitCode}`, {
    ...about,
    details: findings?.details || details,
    httpStatus: findings?.httpStatus ?? 502,
    exitCode,
  });
}
