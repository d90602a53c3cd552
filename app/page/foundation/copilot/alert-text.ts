import { isRecord } from '../../../shared/value-readers';

function parseRecord(text: string): unknown {
  if (!text.startsWith('{') || !text.endsWith('}')) return null;
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return null;
  }
}

function writeJson(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

/**
 * Converts any value from an agent or an alert's code to readable text. Only a missing value gets
 * the fallback: blank text stays empty.
 */
export function coerceAlertText(value: unknown, fallback = ''): string {
  if (value === null || value === undefined) return fallback;
  if (typeof value === 'string') {
    const text = value.trim();
    return coerceAlertText(parseRecord(text)) || text;
  }
  if (isRecord(value)) {
    const { message, summary, title } = value;
    const told = [message, summary, title].find((text) => typeof text === 'string' && text.trim());
    if (typeof told === 'string') return told.trim();
  }
  return writeJson(value);
}
