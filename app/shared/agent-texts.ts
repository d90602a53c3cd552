/** Text helpers for agent prompts and responses. */
import { isRecord, readText } from './value-readers';

const colorSequence = new RegExp(`${String.fromCharCode(27)}\\[[\\d;]*m`, 'g');

/** Tools emit ANSI colors even without a terminal. */
export function removeTerminalColors(value: unknown): string {
  return readText(value).replace(colorSequence, '');
}

/** Reserved for the truncation notice. */
const CLIP_NOTE_LENGTH = 120;

/** Truncates long text and appends a notice. The result fits any limit above 120 characters. */
export function clipText(value: unknown, maxLength: number): string {
  const text = readText(value);
  if (text.length <= maxLength) return text;
  const kept = text.slice(0, Math.max(0, maxLength - CLIP_NOTE_LENGTH));
  return `${kept}\n\n[truncated ${text.length - maxLength} chars]`;
}

/**
 * Replaces all occurrences of each placeholder, pair by pair: a later placeholder inside a value is
 * replaced too.
 */
export function fillTemplate(
  template: string,
  values: readonly (readonly [placeholder: string, value: unknown])[],
): string {
  return values.reduce(
    (text, [placeholder, value]) => text.replaceAll(placeholder, () => readText(value)),
    template,
  );
}

/** Returns up to `limit` trimmed, non-empty strings. A non-array counts as empty. */
export function readTextList(value: unknown, limit: number): string[] {
  if (!Array.isArray(value)) return [];
  return value
    .map((entry) => readText(entry).trim())
    .filter(Boolean)
    .slice(0, limit);
}

/**
 * Any plain word, since the catalog knows which ones a model offers. Empty for anything else: the
 * effort is quoted inside a setting on the tool's command line.
 */
export function readReasoningEffort(value: unknown): string {
  const effort = readText(value).trim().toLowerCase();
  return /^[a-z][\w-]*$/.test(effort) ? effort : '';
}

/**
 * Returns a copy of a JSON schema in which every object requires all of its properties, as Codex
 * demands.
 */
export function requireAllProperties(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(requireAllProperties);
  if (!isRecord(schema)) return schema;
  const copy = { ...schema };
  for (const key of ['items', 'anyOf', 'oneOf', 'allOf']) {
    if (key in schema) copy[key] = requireAllProperties(schema[key]);
  }
  const { type, properties } = schema;
  if (!isRecord(properties)) return copy;
  copy['properties'] = Object.fromEntries(
    Object.entries(properties).map(([name, property]) => [name, requireAllProperties(property)]),
  );
  const mayBeObject = type === undefined || type === 'object';
  if (mayBeObject || (Array.isArray(type) && type.includes('object'))) {
    copy['required'] = Object.keys(properties);
  }
  return copy;
}
