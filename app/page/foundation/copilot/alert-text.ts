import { parseJsonRecord } from '../../../shared/json';
import { isRecord } from '../../../shared/value-readers';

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
    return coerceAlertText(parseJsonRecord(text)) || text;
  }
  if (isRecord(value)) {
    const { message, summary, title } = value;
    const text = [message, summary, title].find((text) => typeof text === 'string' && text.trim());
    if (typeof text === 'string') return text.trim();
  }
  return writeJson(value);
}
