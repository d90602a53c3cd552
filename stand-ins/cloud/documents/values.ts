/*
 * Defines the tagged JSON form of document values, validates it with zod and converts it to and
 * from plain JavaScript values. A tagged value is an object whose single key names its type, and
 * the `in` checks rely on that. Nested maps are handled by mutual recursion: `toFields` with
 * `wrap`, and `fromFields` with `unwrap`.
 */
import * as z from 'zod';

/** A value in Firestore's JSON format. Bytes, references and geopoints aren't supported. */
export type DocumentValue =
  | { nullValue: null | 'NULL_VALUE' }
  | { booleanValue: boolean }
  | { integerValue: string }
  | { doubleValue: number | 'NaN' | 'Infinity' | '-Infinity' }
  | { timestampValue: string }
  | { stringValue: string }
  | { arrayValue: { values?: DocumentValue[] } }
  | { mapValue: { fields?: DocumentFields } };

export type DocumentFields = Record<string, DocumentValue>;

/**
 * Lazy, because values contain values and `fieldsSchema` is only defined further down. The strict
 * objects reject a value with two tags, such as both `stringValue` and `integerValue`.
 */
const valueSchema: z.ZodType<DocumentValue> = z.lazy(() =>
  z.union([
    z.strictObject({ nullValue: z.union([z.null(), z.literal('NULL_VALUE')]) }),
    z.strictObject({ booleanValue: z.boolean() }),
    z.strictObject({ integerValue: z.string().regex(/^-?\d+$/) }),
    z.strictObject({
      doubleValue: z.union([z.number(), z.enum(['NaN', 'Infinity', '-Infinity'])]),
    }),
    z.strictObject({ timestampValue: z.iso.datetime() }),
    z.strictObject({ stringValue: z.string() }),
    z.strictObject({ arrayValue: z.strictObject({ values: z.array(valueSchema).optional() }) }),
    z.strictObject({ mapValue: z.strictObject({ fields: fieldsSchema.optional() }) }),
  ]),
);

export const fieldsSchema: z.ZodType<DocumentFields> = z.lazy(() =>
  z.record(z.string(), valueSchema),
);

/** A value as tests read and write it: JSON, with `Date` for timestamps. */
export type PlainValue =
  null | boolean | number | string | Date | PlainValue[] | { [name: string]: PlainValue };

export type PlainDocument = Record<string, PlainValue>;

export function toFields(document: PlainDocument): DocumentFields {
  return Object.fromEntries(Object.entries(document).map(([name, value]) => [name, wrap(value)]));
}

export function fromFields(fields: DocumentFields): PlainDocument {
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, unwrap(value)]));
}

function wrap(value: PlainValue): DocumentValue {
  // Null, dates and arrays must be handled before the last line, which takes whatever is left for
  // a map; all three have the type 'object'.
  if (value === null) return { nullValue: null };
  if (typeof value === 'boolean') return { booleanValue: value };
  if (typeof value === 'string') return { stringValue: value };
  if (typeof value === 'number') {
    // 3 becomes the integer '3' and 2.5 a double. `NaN` and the infinities aren't integers, so
    // they become doubles too.
    return Number.isInteger(value) ? { integerValue: String(value) } : { doubleValue: value };
  }
  if (value instanceof Date) return { timestampValue: value.toISOString() };
  if (Array.isArray(value)) return { arrayValue: { values: value.map(wrap) } };
  return { mapValue: { fields: toFields(value) } };
}

function unwrap(value: DocumentValue): PlainValue {
  if ('nullValue' in value) return null;
  if ('booleanValue' in value) return value.booleanValue;
  // Integers and doubles both become numbers, so the distinction is lost: a double of 3 that is
  // unwrapped and wrapped again comes back as an integer.
  if ('integerValue' in value) return Number(value.integerValue);
  // `Number` also turns the texts 'NaN', 'Infinity' and '-Infinity' into the numbers they name.
  if ('doubleValue' in value) return Number(value.doubleValue);
  if ('timestampValue' in value) return new Date(value.timestampValue);
  if ('stringValue' in value) return value.stringValue;
  // `values` may be absent, which means an empty list; the same holds for `fields` of a map below.
  if ('arrayValue' in value) return (value.arrayValue.values ?? []).map(unwrap);
  return fromFields(value.mapValue.fields ?? {});
}
