/*
 * Picks fields of an untyped record as text; one holding only spaces gets no key, so callers can
 * default with `??`.
 */
import { readText } from '../shared/value-readers';

/** Returns the fields that hold non-empty strings, trimmed. */
export function readTexts<Field extends string>(
  source: Record<string, unknown>,
  fields: Field[],
): Partial<Record<Field, string>> {
  const texts: Partial<Record<Field, string>> = {};
  for (const field of fields) {
    const text = readText(source[field]).trim();
    if (text) texts[field] = text;
  }
  return texts;
}
