/*
 * Starts an agent's command line tool and turns what goes wrong into an `AiProviderError`. A
 * provider builds a `ToolRun`, passes it to `runTool` and judges the result itself. If there is no
 * usable answer, it hands the same `ToolRun` and the output to `explainFailure`. Cancellations and
 * failures to start reject from `runTool` directly.
 */
import { runToCompletion, type RunResult } from '../../platform/run-to-completion';
import { APP_FILES_ROOT, buildChildProcessEnv } from '../../python-runtime';
import { agentDisplayNames, type AiProviderId } from '../../shared/ai-providers';
import { errorMessage } from '../../shared/errors';
import { findReportedError } from '../failure-reason';
import { AiProviderError } from '../provider-error';
import { describeStartFailure, describeToolFailure, readToolFailure } from '../tool-failure';
import type { AiPromptRequest } from '../types';

type ErrorParser = NonNullable<AiPromptRequest['parseProcessError']>;

export interface ToolRun {
  provider: AiProviderId;
  command: string;
  args: string[];
  /** Written to stdin. */
  input?: string;
  timeoutMs: number;
  /**
   * Read for the model and the abort signal. The limit that applies is `timeoutMs` above, not the
   * request's own.
   */
  request: AiPromptRequest;
}

export interface ToolAnswer {
  text: string;
  stderrTail: string | null;
  command: string;
}

/**
 * Zero, negative numbers, NaN and Infinity count as unset: with a default of 90,000, NaN gives
 * 90,000 and 500 stays 500.
 */
export function getTimeoutMs({ timeoutMs = 0 }: AiPromptRequest, defaultMs: number): number {
  return Number.isFinite(timeoutMs) && timeoutMs > 0 ? timeoutMs : defaultMs;
}

/**
 * Runs the tool until it exits. Timeouts and nonzero exit codes don't reject: the caller checks
 * them.
 */
export async function runTool(run: ToolRun): Promise<RunResult> {
  const { provider, command, args, input, timeoutMs, request } = run;
  const { model, signal } = request;
  const env = buildChildProcessEnv();
  try {
    const options = { cwd: APP_FILES_ROOT, env, timeoutMs, input, signal };
    return await runToCompletion(command, args, options);
  } catch (error) {
    // Checked first, so that a cancelled run is reported as 499 whatever error the abort caused.
    if (signal?.aborted) {
      throw new AiProviderError('AI request was cancelled', {
        provider,
        model,
        details: 'Request aborted by caller.',
        httpStatus: 499,
        aborted: true,
      });
    }
    const failure = describeStartFailure(provider, error);
    const details = `${errorMessage(error, 'unknown reason')}. Tried command: ${command}`;
    // A failure with a code, such as a tool that isn't installed, gets no details: its text
    // already tells the user what to do.
    throw new AiProviderError(failure, {
      provider,
      model,
      ...(!failure.code && { details }),
      cause: error,
    });
  }
}

/**
 * Builds the error for a run without an answer. `investigate` may add details after a nonzero exit.
 */
export function explainFailure(
  { provider, timeoutMs, request: { model } }: ToolRun,
  output: RunResult,
  investigate?: (details: string) => ReturnType<ErrorParser> | undefined,
): AiProviderError {
  const { exitCode, timedOut } = output;
  const name = agentDisplayNames[provider];
  const common = { provider, model, output };
  // A timeout takes precedence over the exit code. Exit code 0 leads here because the caller found
  // no answer.
  if (timedOut || exitCode === 0) {
    // The rest of the output is only progress.
    const { reason } = describeToolFailure(provider, findReportedError(output));
    const message = timedOut
      ? `${provider} request timed out after ${timeoutMs}ms`
      : `${name} returned an empty response`;
    const details = reason ? `${message}. ${reason}` : undefined;
    const httpStatus = timedOut ? 504 : 502;
    return new AiProviderError(message, { ...common, details, httpStatus, timedOut });
  }
  const { code, reason } = readToolFailure(provider, output);
  const details = reason || `${name} exited with code ${exitCode} and gave no reason.`;
  const findings = investigate?.(details);
  // Once the output yields a code, the details of `investigate` are ignored. Its status still
  // counts unless the code is `rate_limited`: a status of 500 stays 500 without a code, but
  // becomes 429 with that one.
  return new AiProviderError(`${name} exited with code ${exitCode}`, {
    ...common,
    code,
    details: (!code && findings?.details) || details,
    httpStatus: code === 'rate_limited' ? 429 : (findings?.httpStatus ?? 502),
    exitCode,
  });
}
