/** Finds the reason of a failure among the banners, echoed prompts and retries that a tool prints. */
import { removeTerminalColors } from '../shared/agent-texts';
import { parseJsonRecord } from '../shared/json';
import { isRecord } from '../shared/value-readers';

export interface ToolOutput {
  stdout: string;
  stderr: string;
}

const ERROR_PREFIX = /^error:\s*/i;
/** Codex repeats the whole prompt below it. */
const CODEX_BANNER = /^OpenAI Codex\b/m;
const logLine = /^(\d{4}-\d{2}-\d{2}T|warning\b|at\s.*:\d+\)?$|Reading .* from stdin)/i;
const bareCode = /^([a-z]+(_[a-z]+)+|unknown)$/;

function readLines(text: string): string[] {
  return removeTerminalColors(text)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}

/** The JSON events on the standard output. The standard error may quote the prompt, so it has none. */
export function readEvents(stdout: string): Record<string, unknown>[] {
  return readLines(stdout).map(parseJsonRecord).filter(isRecord);
}

/** The innermost message of an error that may hold others, as records or as their JSON. */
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

/** The last thing that the tool itself has marked as an error, or the empty text. */
export function findStatedError({ stdout, stderr }: ToolOutput): string {
  const errorLines = readLines(stderr)
    .filter((line) => ERROR_PREFIX.test(line))
    .map((line) => readErrorMessage(line.replace(ERROR_PREFIX, '')));
  const candidates = [...errorLines, ...readEvents(stdout).map(readEventError)];
  return candidates.findLast((text) => text && !bareCode.test(text)) ?? '';
}

/** The last line of the output that is neither an event nor log, or the empty text. */
export function findLastWords(output: string): string {
  if (CODEX_BANNER.test(removeTerminalColors(output))) return '';
  return readLines(output).findLast((line) => !logLine.test(line) && !parseJsonRecord(line)) ?? '';
}
