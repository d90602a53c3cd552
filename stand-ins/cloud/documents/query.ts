/*
 * Validates a structured query and runs it in memory on one collection of the document store.
 * `runQuery` lists the collection, drops documents that lack an ordered field, sorts the rest and
 * cuts them to the limit. For sorting, each value is reduced to the rank of its type and a
 * primitive that `<` can compare.
 */
import * as z from 'zod';
import { CloudError } from '../errors';
import { readField } from './field-paths';
import type { DocumentStore, StoredDocument } from './store';
import type { DocumentValue } from './values';

/** Supports one collection with an order and a limit. Filters and cursors are rejected. */
export const querySchema = z.strictObject({
  structuredQuery: z.strictObject({
    from: z.tuple([z.strictObject({ collectionId: z.string() })]),
    orderBy: z
      .array(
        z.strictObject({
          field: z.strictObject({ fieldPath: z.string() }),
          direction: z.enum(['ASCENDING', 'DESCENDING']).default('ASCENDING'),
        }),
      )
      .default([]),
    limit: z.int().positive().optional(),
  }),
});

export type DocumentQuery = z.output<typeof querySchema>['structuredQuery'];

export function runQuery(store: DocumentStore, collection: string, query: DocumentQuery) {
  const order = query.orderBy.map(({ field, direction }) => ({
    fieldPath: field.fieldPath,
    sign: direction === 'DESCENDING' ? -1 : 1,
  }));
  // `__name__` stands for the document's path, wrapped as a string value so that it sorts through
  // the same comparison as real fields.
  const valueOf = ([path, document]: [string, StoredDocument], fieldPath: string) =>
    fieldPath === '__name__' ? { stringValue: path } : readField(document.fields, fieldPath);

  return (
    store
      .list(collection)
      // A document without a field is never found by a query ordered on it.
      .filter((entry) => order.every(({ fieldPath }) => valueOf(entry, fieldPath)))
      .sort((left, right) => {
        // The first field that differs decides. Full ties keep the store's order, because the sort
        // is stable.
        for (const { fieldPath, sign } of order) {
          const difference = compare(valueOf(left, fieldPath), valueOf(right, fieldPath));
          if (difference !== 0) return sign * difference;
        }
        return 0;
      })
      .slice(0, query.limit)
  );
}

/**
 * The position is the rank, so reordering this list changes the sorting across types.
 */
const kinds = ['null', 'boolean', 'number', 'timestamp', 'string'];

/** Values of different types are ordered by type, like in Firestore. */
function rank(value: DocumentValue): { kind: number; sortable: number | string } {
  const ranked = (kind: string, sortable: number | string) => ({
    kind: kinds.indexOf(kind),
    sortable,
  });
  if ('nullValue' in value) return ranked('null', 0);
  if ('booleanValue' in value) return ranked('boolean', Number(value.booleanValue));
  // Integers arrive as text, where '10' would sort before '9'.
  if ('integerValue' in value) return ranked('number', Number(value.integerValue));
  if ('doubleValue' in value) return ranked('number', Number(value.doubleValue));
  if ('timestampValue' in value) return ranked('timestamp', Date.parse(value.timestampValue));
  if ('stringValue' in value) return ranked('string', value.stringValue);
  throw new CloudError(501, 'UNIMPLEMENTED', 'Lists and maps have no order here.');
}

function compare(left?: DocumentValue, right?: DocumentValue): number {
  // The filter in `runQuery` has already removed entries without a value, so this mainly satisfies
  // the types.
  if (!left || !right) return 0;
  const a = rank(left);
  const b = rank(right);
  // The number 5 against the string 'a' gives 2 - 4 = -2, so the number comes first.
  if (a.kind !== b.kind) return a.kind - b.kind;
  if (a.sortable === b.sortable) return 0;
  return a.sortable < b.sortable ? -1 : 1;
}
