import { readText } from './value-readers';

/** Stands for all dates where one can be chosen. */
export const ALL_DATES = 'ALL';

/**
 * Reads a date as people and programs write it: 2024-03-01, 2024/03/01, 20240301, also at the head
 * of a longer text. Answers YYYY-MM-DD, `ALL_DATES`, or null for no date. The day may not exist.
 */
export function normalizeDateInput(value: unknown): string | null {
  const text = readText(value).trim();
  if (text.toUpperCase() === ALL_DATES) return ALL_DATES;
  const [, year, month, day] =
    /(\d{4})[-/](\d{2})[-/](\d{2})/.exec(text) ?? /^(\d{4})(\d{2})(\d{2})$/.exec(text) ?? [];
  return year ? `${year}-${month}-${day}` : null;
}
