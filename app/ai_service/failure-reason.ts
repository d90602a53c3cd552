/**
 * Extracts the reason of a failure from a tool's output, which also contains banners, echoed
 * prompts and retries.
 */
import { removeTerminalColors } from '../shared/agent-texts';
import { parseJson, parseJsonRecord } from '../shared/json';
import { isRecord } from '../shared/value-readers';

export interface ToolOutput {
  stdout: string;
  stderr: string;
}

const ERROR_PREFIX = /^error:\s*/i;
/** Codex echoes the whole prompt below this banner. */
const CODEX_BANNER = /^OpenAI Codex\b/m;
const logLine = /^(\d{4}-\d{2}-\d{2}T|warning\b|at\s.*:\d+\)?$|Reading .* from stdin)/i;
const bareCode = /^([a-z]+(_[a-z]+)+|unknown)$/;

function readLines(text: string): string[] {
  return removeTerminalColors(text)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}

/**
 * Parses the JSON events on stdout: one a line, or a list of them. Stderr isn't parsed, since it may
 * quote the prompt.
 */
export function readEvents(stdout: string): Record<string, unknown>[] {
  return readLines(stdout).map(parseJson).flat().filter(isRecord);
}

/** Returns the innermost message of an error, which may nest others as records or as JSON text. */
export function readErrorMessage(value: unknown): string {
  if (typeof value === 'string') {
    const text = removeTerminalColors(value).trim();
    return readErrorMessage(parseJsonRecord(text)) || text;
  }
  if (!isRecord(value)) return '';
  const { error, message, detail } = value;
  return (
    (isRecord(error) && readErrorMessage(error['message'])) ||
    readErrorMessage(message ?? detail) ||
    readErrorMessage(error)
  );
}

function readEventError(event: Record<string, unknown>): string {
  if (event['is_error'] === true) return readErrorMessage(event['result']);
  return event['error'] || event['type'] === 'error' ? readErrorMessage(event) : '';
}

/** Returns the last message that the tool itself reported as an error, or an empty string. */
export function findReportedError({ stdout, stderr }: ToolOutput): string {
  const errorLines = readLines(stderr)
    .filter((line) => ERROR_PREFIX.test(line))
    .map((line) => readErrorMessage(line.replace(ERROR_PREFIX, '')));
  const candidates = [...errorLines, ...readEvents(stdout).map(readEventError)];
  return candidates.findLast((text) => text && !bareCode.test(text)) ?? '';
}

/** Returns the last line that is neither an event nor a log line, or an empty string. */
export function findLastPlainLine(output: string): string {
  if (CODEX_BANNER.test(removeTerminalColors(output))) return '';
  return readLines(output).findLast((line) => !logLine.test(line) && !parseJsonRecord(line)) ?? '';
}
