/** Describes a failed run of an agent tool in a sentence or two that the user can act on. */
import { agentDisplayNames, type AiProviderId } from '../shared/ai-providers';
import { codedText, type CodedText } from '../shared/coded-texts';
import { errorMessage } from '../shared/errors';
import {
  findLastPlainLine,
  findReportedError,
  readEvents,
  type ToolOutput,
} from './failure-reason';
import { findUsageLimit } from './usage-limit';

const MAX_REASON_CHARS = 300;

const signInHelp: Record<AiProviderId, string> = {
  codex: 'Run "codex login" in a terminal to sign in.',
  claude:
    'Run "claude auth logout" and then "claude auth login --claudeai" to refresh your Claude Code login.',
  gemini: 'Run "agy" in a terminal and sign in there.',
};

const signedOut = /authenticat|oauth .*token|\b401\b|not (logged|signed) in|run \/login/i;
const limitReached = /\b(rate|session|usage)\s+limit|hit your .*limit|\b429\b|quota/i;

export interface ToolFailure {
  /** Undefined if neither waiting nor signing in would help. */
  code?: 'rate_limited' | 'authentication_failed';
  /**
   * Starts with the tool's name if there is a code, else the tool's own message, which may be
   * empty.
   */
  reason: string;
  /** When a usage limit resets, ISO 8601. */
  retryAt?: string | null;
}

/** Use this if the tool couldn't be started. */
export function describeStartFailure(provider: AiProviderId, error: unknown): CodedText {
  const agent = agentDisplayNames[provider];
  if ((error as NodeJS.ErrnoException).code === 'ENOENT')
    return codedText('AGENT_NOT_INSTALLED', { agent });
  return { text: `Failed to start ${agent} CLI: ${errorMessage(error, 'unknown reason')}` };
}

/** Use this if the tool exited with an error. */
export function readToolFailure(provider: AiProviderId, output: ToolOutput): ToolFailure {
  const { stdout, stderr } = output;
  // Claude Code prints errors to stdout, in place of the answer.
  const streams = provider === 'claude' ? [stdout, stderr] : [stderr, stdout];
  const reason = findReportedError(output) || (streams.map(findLastPlainLine).find(Boolean) ?? '');
  const limit = findUsageLimit(readEvents(stdout));
  if (!limit) return describeToolFailure(provider, reason);
  const failure = describeToolFailure(provider, limit.reason || reason, 'rate_limited');
  return { ...failure, retryAt: limit.retryAt };
}

/** Use this if the reason is already known. Without a code, derives it from the reason's text. */
export function describeToolFailure(
  provider: AiProviderId,
  fullReason: string,
  code = classify(fullReason),
): ToolFailure {
  const name = agentDisplayNames[provider];
  const reason = shorten(fullReason);
  if (code === 'authentication_failed') {
    return { code, reason: `${name} authentication failed. ${signInHelp[provider]}` };
  }
  if (!code) return { reason };
  const general = `${name} rate limit reached. Please wait until the provider limit resets.`;
  return { code, reason: reason ? `${name}: ${reason}` : general };
}

function classify(reason: string): ToolFailure['code'] {
  if (limitReached.test(reason)) return 'rate_limited';
  return signedOut.test(reason) ? 'authentication_failed' : undefined;
}

/** Strips the URL and request ids that Codex appends to HTTP errors, and limits the length. */
function shorten(reason: string): string {
  const text = reason.replace(/\s+/g, ' ').replace(/, (url|cf-ray|request id): .*$/, '');
  return text.length > MAX_REASON_CHARS ? `${text.slice(0, MAX_REASON_CHARS - 1)}…` : text;
}
