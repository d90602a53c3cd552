/*
 * Reads and writes single fields in nested Firestore maps, addressed by dotted paths. Both
 * exported functions parse the path first, so a malformed one throws before any field changes, and
 * then go down through `mapValue` entries one name at a time.
 */
import { invalidArgument } from '../errors';
import type { DocumentFields, DocumentValue } from './values';

/** Splits `a.b` or `` a.`odd name` `` into field names. */
function parseFieldPath(text: string): [string, ...string[]] {
  const names: string[] = [];
  // The sticky flag makes each match start where the last one ended, so no character is skipped.
  // `` a.`b.c` `` gives `a` and `b.c`.
  const name = /(?:`((?:[^`\\]|\\.)+)`|([^.`]+))(\.|$)/y;
  while (name.lastIndex < text.length) {
    const match = name.exec(text);
    if (!match) throw invalidArgument(`Invalid field path: ${text}`);
    names.push(match[1]?.replaceAll(/\\(.)/g, '$1') ?? match[2] ?? '');
  }
  const [first, ...rest] = names;
  // An empty text never enters the loop, and the last match swallows a trailing dot, so both are
  // caught here.
  if (first === undefined || text.endsWith('.')) {
    throw invalidArgument(`Invalid field path: ${text}`);
  }
  return [first, ...rest];
}

export function readField(fields: DocumentFields, path: string): DocumentValue | undefined {
  const [first, ...rest] = parseFieldPath(path);
  let value = ownValue(fields, first);
  for (const name of rest) {
    value = value && 'mapValue' in value ? ownValue(value.mapValue.fields ?? {}, name) : undefined;
  }
  return value;
}

/** Sets a field in place and creates missing maps. Without a value, removes it. */
export function writeField(
  fields: DocumentFields,
  path: string,
  value: DocumentValue | undefined,
): void {
  const names = parseFieldPath(path);
  const last = names[names.length - 1] ?? '';
  let target = fields;
  for (const name of names.slice(0, -1)) {
    const next = ownValue(target, name);
    if (next && 'mapValue' in next) {
      target = next.mapValue.fields ??= {};
      continue;
    }
    // Nothing to remove below a missing parent, and no maps may be created for it.
    if (!value) return;
    const made: DocumentFields = {};
    target[name] = { mapValue: { fields: made } };
    target = made;
  }
  if (value) target[last] = value;
  else delete target[last];
}

/**
 * Names come from requests, so an inherited property such as `constructor` must not count as a
 * field.
 */
function ownValue(fields: DocumentFields, name: string): DocumentValue | undefined {
  return Object.hasOwn(fields, name) ? fields[name] : undefined;
}
