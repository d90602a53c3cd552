import { isRecord } from '../shared/value-readers';

/** The object in a text, or null when it holds anything else: of a tool's answer nothing is sure. */
export function parseJsonRecord(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
