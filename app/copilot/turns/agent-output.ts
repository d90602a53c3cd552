/** Extracts the answer from an agent tool's output, a mixture of JSON lines, banners and text. */
import { removeTerminalColors } from '../../shared/agent-texts';
import type { AiProviderId } from '../../shared/ai-providers';
import { parseJsonRecord } from '../../shared/json';
import { firstPresent, isRecord, readText } from '../../shared/value-readers';
import type { StructuredAnswer } from './types';

/** Banners, log lines and other lines that aren't part of an answer. */
const noise = [
  /^$/,
  /^Reading additional input from stdin/i,
  /^\d{4}-\d{2}-\d{2}t.*\bwarn\b/i,
  /^(openai codex|codex|tokens used)$/i,
  /^(workdir|model|provider|approval|sandbox|reasoning effort|reasoning summaries|session id):$/i,
  /^-{4,}$/,
  /codex_core_(skills|plugins)|ignoring interface\.icon/i,
];

export function isNoise(line: string): boolean {
  const text = removeTerminalColors(line).trim();
  return noise.some((pattern) => pattern.test(text));
}

/** Returns the event in a line, or null. Gemini prints plain text, which may contain other JSON. */
export function parseEvent(provider: AiProviderId, line: string): Record<string, unknown> | null {
  const event = parseJsonRecord(line);
  const isText = provider === 'gemini' && !(event?.['type'] === 'message' && event['role']);
  return isText ? null : event;
}

/**
 * Returns the last answer in the output: the text of an event, or consecutive lines of plain text.
 */
export function findTextAnswer(provider: AiProviderId, output: string): string {
  let answer = '';
  let isPlainText = false;
  for (const line of removeTerminalColors(output).split(/\r?\n/)) {
    const event = parseEvent(provider, line);
    const eventText = event && readEventText(event);
    if (eventText) {
      answer = eventText;
      isPlainText = false;
    } else if (isPlainText && !line.trim()) {
      answer += '\n';
    } else if (!event && !isNoise(line)) {
      answer = isPlainText ? `${answer}\n${line}` : line;
      isPlainText = true;
    }
  }
  return answer.trim();
}

function readEventText(event: Record<string, unknown>): string {
  const item = isRecord(event['item']) ? event['item'] : event;
  const type = readText(item['type'] || event['type']);
  if (/thread|turn|session|token|reasoning/i.test(type)) return '';
  const text =
    firstPresent(item, ['text', 'content']) ??
    firstPresent(event, ['text', 'content', 'message', 'result']);
  return typeof text === 'string' ? text.trim() : '';
}

/**
 * Returns the last object with an `assistantMessage` string. Prefers the whole text, then code
 * fences, then any other object.
 */
export function parseWatchlistCopilotJson(output: string): StructuredAnswer | null {
  const text = removeTerminalColors(output).trim();
  const fenced = [...text.matchAll(/```(?:json)?\s*(.*?)```/gis)].map(([, block = '']) => block);
  for (const candidate of [text, ...fenced.reverse(), ...findObjects(text).reverse()]) {
    const answer = parseJsonRecord(candidate);
    if (typeof answer?.['assistantMessage'] === 'string') return answer as StructuredAnswer;
  }
  return null;
}

/**
 * Returns the outermost `{…}` blocks. Quotes only count within braces, since prose may have
 * unmatched ones.
 */
function findObjects(text: string): string[] {
  const objects: string[] = [];
  let start = 0;
  let depth = 0;
  let isQuoted = false;
  for (let at = 0; at < text.length; at += 1) {
    const letter = text[at];
    if (isQuoted) {
      if (letter === '\\') at += 1;
      else isQuoted = letter !== '"';
    } else if (letter === '"') {
      isQuoted = depth > 0;
    } else if (letter === '{') {
      if (depth === 0) start = at;
      depth += 1;
    } else if (letter === '}' && depth > 0) {
      depth -= 1;
      if (depth === 0) objects.push(text.slice(start, at + 1));
    }
  }
  return objects;
}
