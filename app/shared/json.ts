/** Lenient JSON parsing, for text from tools, peers and storage. */
import { isRecord } from './value-readers';

/** Returns undefined when the text isn't JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Returns null unless the text is a JSON object. */
export function parseJsonRecord(text: string): Record<string, unknown> | null {
  const value = parseJson(text);
  return isRecord(value) ? value : null;
}

/** Extracts the text from the first to the last brace, for JSON in a code fence or in prose. */
export function extractLikelyJsonObject(text: string): string {
  const start = text.indexOf('{');
  const end = text.lastIndexOf('}');
  return start >= 0 && end > start ? text.slice(start, end + 1) : text.trim();
}

/** Parses the JSON object in a text that may surround it, or returns null. */
export const findJsonRecord = (text: string) => parseJsonRecord(extractLikelyJsonObject(text));
