import { readTextFileSync } from '../platform/files';
import { parseJsonRecord } from '../shared/json';
import { toAmountOrNull } from '../shared/value-readers';

/** The JSON object in a file. Null when it is missing or damaged: the next run writes it again. */
export function readJsonRecord(file: string): Record<string, unknown> | null {
  try {
    return parseJsonRecord(readTextFileSync(file) ?? '');
  } catch {
    return null;
  }
}

export const textOrNull = (value: unknown) => (typeof value === 'string' && value ? value : null);

export const countOrZero = (value: unknown) => toAmountOrNull(value) ?? 0;
