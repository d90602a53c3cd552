/** Tells from what an agent tool printed why it failed. */
import { clipText, removeTerminalColors } from '../../shared/agent-texts';
import { parseJsonRecord } from '../../shared/json';
import {
  firstPresent,
  isRecord,
  readText,
  safeIsoDate,
  toFiniteNumberOrNull,
} from '../../shared/value-readers';
import { isNoise } from './agent-output';
import { CopilotError } from './copilot-error';

type Event = Record<string, unknown>;

const MAX_REASON = 1200;

const limitCode = /rate[_\- ]?limit(ed)?/i;
const limitReason = /\b(rate|session|usage)\s+limit|429|\bresets?\b/i;

export interface AgentExit {
  /** The agent's name for the user. */
  label: string;
  exitCode: number | null;
  stdout: string;
  stderr: string;
}

/** What the user can do about it comes first: wait for the limit, or sign in again. */
export function explainExit(exit: AgentExit): CopilotError {
  const { label, exitCode } = exit;
  const lines = removeTerminalColors(`${exit.stdout}\n${exit.stderr}`)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const limit = findRateLimit(label, lines.map(parseJsonRecord).filter(isRecord));
  if (limit) return limit;
  const reason =
    lines.map(readReason).find((text) => !isNoise(text)) ??
    'No additional error details were returned.';
  if (/authentication|oauth refresh token|\b401\b/i.test(reason)) {
    const help =
      label === 'Claude Code'
        ? 'Run "claude auth logout" and then "claude auth login --claudeai" to refresh your Claude Code login.'
        : `Sign in to ${label} again in a terminal.`;
    return new CopilotError(`${label} authentication failed. ${help}`, {
      code: 'authentication_failed',
      httpStatus: 401,
    });
  }
  const details = clipText(reason, MAX_REASON);
  return new CopilotError(`${label} exited with code ${exitCode}. ${details}`);
}

/** What a line tells of a failure: itself, or the message of an event. */
function readReason(line: string): string {
  const event = parseJsonRecord(line);
  if (!event) return line;
  const result = event['is_error'] === true ? event['result'] : undefined;
  return readMessage(event['error']) || readMessage(event['message']) || readMessage(result);
}

/** The innermost message of an error that may hold others, as records or as their JSON. */
export function readMessage(value: unknown): string {
  if (typeof value === 'string') {
    const text = removeTerminalColors(value).trim();
    return readMessage(parseJsonRecord(text)) || text;
  }
  if (!isRecord(value)) return '';
  const { error, message } = value;
  return (
    (isRecord(error) && readMessage(error['message'])) || readMessage(message) || readMessage(error)
  );
}

function findRateLimit(label: string, events: Event[]): CopilotError | null {
  const limits = events.filter(isRateLimit);
  if (!limits.length) return null;
  const reason = limits.flatMap(listTexts).findLast((text) => {
    const isBareCode = text.replace(limitCode, '') === '';
    return limitReason.test(text) && !isBareCode;
  });
  return new CopilotError(
    reason
      ? `${label}: ${clipText(reason, MAX_REASON)}`
      : `${label} rate limit reached. Please wait until the provider limit resets.`,
    {
      code: 'rate_limited',
      httpStatus: 429,
      retryAt: limits.map(readResetTime).findLast(Boolean) ?? null,
    },
  );
}

function isRateLimit(event: Event): boolean {
  const { type, error, rate_limit_info: info } = event;
  if (readText(type).toLowerCase() === 'rate_limit_event') {
    // The same event also tells of a limit that is near.
    const status = isRecord(info) ? readText(info['status']) : '';
    if (!status || status.toLowerCase() === 'rejected') return true;
  }
  const code = isRecord(error) ? error['code'] || error['type'] : error;
  const status = firstPresent(event, ['api_error_status', 'status', 'statusCode']);
  return limitCode.test(readText(code)) || toFiniteNumberOrNull(status) === 429;
}

/** The texts of an event that may tell of the limit in words. */
function listTexts({ result, message, error }: Event): string[] {
  const content = isRecord(message) ? message['content'] : null;
  const blocks = Array.isArray(content) ? content : [content];
  const texts = [
    result,
    message,
    isRecord(error) && error['message'],
    ...blocks.map((block: unknown) => (isRecord(block) ? block['text'] : block)),
  ];
  return texts.filter((text) => typeof text === 'string').map((text) => text.trim());
}

/** Tools give seconds or milliseconds. */
function readResetTime(event: Event): string | null {
  const info = isRecord(event['rate_limit_info']) ? event['rate_limit_info'] : {};
  const value = info['resetsAt'] ?? firstPresent(event, ['resetsAt', 'retryAt']);
  const time = toFiniteNumberOrNull(value) ?? 0;
  return time > 0 ? safeIsoDate(time < 1e12 ? time * 1000 : time) : null;
}
