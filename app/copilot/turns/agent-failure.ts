/** Converts failures of the agent tools to errors and messages for the user. */
import {
  describeToolFailure,
  readErrorMessage,
  readToolFailure,
  type ToolFailure,
} from '../../ai_service';
import { agentDisplayNames, type AiProviderId } from '../../shared/ai-providers';
import { isRecord, readRecord, readText } from '../../shared/value-readers';
import { CopilotError } from './copilot-error';

const statuses = { rate_limited: 429, authentication_failed: 401 };
const NO_REASON = 'No additional error details were returned.';

export interface AgentExit {
  provider: AiProviderId;
  exitCode: number | null;
  stdout: string;
  stderr: string;
}

export function toCopilotError({ code, reason, retryAt }: ToolFailure): CopilotError {
  return new CopilotError(reason, code && { code, httpStatus: statuses[code], retryAt });
}

export function explainExit({ provider, exitCode, ...output }: AgentExit): CopilotError {
  const failure = readToolFailure(provider, output);
  if (failure.code) return toCopilotError(failure);
  const reason = failure.reason || NO_REASON;
  return new CopilotError(`${agentDisplayNames[provider]} exited with code ${exitCode}. ${reason}`);
}

/** For the `error` of a response or turn of the Codex app-server. */
export function explainCodexError(error: unknown, fallback: string): CopilotError {
  const code = readCodexErrorKind(isRecord(error) ? error['codexErrorInfo'] : null);
  return toCopilotError(describeToolFailure('codex', readErrorMessage(error) || fallback, code));
}

/** For an `api_retry` event of Claude Code, which contains only codes. */
export function explainClaudeRetry({ error, error_status: status }: Record<string, unknown>) {
  if (error === 'authentication_failed' || status === 401) {
    return describeToolFailure('claude', '', 'authentication_failed').reason;
  }
  if (error === 'rate_limit' || status === 429) {
    return describeToolFailure('claude', '', 'rate_limited').reason;
  }
  if (error === 'overloaded') return 'Claude Code: the model is overloaded.';
  return status
    ? `Claude Code: the model's server replied with status ${readText(status)}.`
    : 'Claude Code has lost the connection to the model.';
}

/**
 * For an `error` notification before a retry of the Codex app-server. Returns '' without details.
 */
export function explainCodexRetry(error: unknown): string {
  const { additionalDetails, codexErrorInfo } = readRecord(error);
  const kind = readCodexErrorKind(codexErrorInfo);
  const { code, reason } = describeToolFailure('codex', readText(additionalDetails), kind);
  return code || !reason ? reason : `Codex: ${reason}.`;
}

/**
 * The kind is a string, or a record such as `{ httpConnectionFailed: { httpStatusCode: 401 } }`.
 */
function readCodexErrorKind(info: unknown): ToolFailure['code'] {
  const details = isRecord(info) ? Object.values(info)[0] : null;
  const status = isRecord(details) ? details['httpStatusCode'] : null;
  if (info === 'usageLimitExceeded' || status === 429) return 'rate_limited';
  return info === 'unauthorized' || status === 401 ? 'authentication_failed' : undefined;
}
