import { readText } from './value-readers';

/** The date filter that selects all dates. */
export const ALL_DATES = 'ALL';

/**
 * Parses 2024-03-01, 2024/03/01 or 20240301, also at the start of a longer text. Returns
 * YYYY-MM-DD, `ALL_DATES`, or null. Doesn't check that the day exists.
 */
export function normalizeDateInput(value: unknown): string | null {
  const text = readText(value).trim();
  if (text.toUpperCase() === ALL_DATES) return ALL_DATES;
  const [, year, month, day] =
    /(\d{4})[-/](\d{2})[-/](\d{2})/.exec(text) ?? /^(\d{4})(\d{2})(\d{2})$/.exec(text) ?? [];
  return year ? `${year}-${month}-${day}` : null;
}
