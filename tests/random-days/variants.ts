/**
 * Plans are made of things of many kinds. Each kind is one entry in a table, which says everything
 * about it: what a plan decides, and what follows from that.
 */
import fc, { type Arbitrary } from 'fast-check';

export interface Kind<Details extends object = object> {
  /** Compared with the others of its table. Defaults to 1. */
  weight?: number;
  /** What a plan decides about it. */
  details?: { [Name in keyof Details]: Arbitrary<Details[Name]> };
}

export type ValueOf<Type> = Type extends Arbitrary<infer Value> ? Value : never;
export type ValuesOf<Details> = { [Name in keyof Details]: ValueOf<Details[Name]> };

type DetailsOf<Type> = Type extends Kind<infer Details> ? Details : never;

/** One thing in a plan: the name of its entry, with its details. */
export type VariantOf<Table> = Table extends object
  ? { [Name in keyof Table]: { kind: Name } & DetailsOf<Table[Name]> }[keyof Table]
  : never;

export function anyOf<Table extends object>(table: Table): Arbitrary<VariantOf<Table>> {
  const variants = Object.entries(table as Record<string, Kind>).map(
    ([kind, { weight = 1, details = {} }]) => ({
      weight,
      arbitrary: fc.record({ kind: fc.constant(kind), ...details }),
    }),
  );
  return fc.oneof(...variants) as Arbitrary<VariantOf<Table>>;
}

export const weighted = <Value>(...choices: [weight: number, choice: Arbitrary<Value>][]) =>
  fc.oneof(...choices.map(([weight, arbitrary]) => ({ weight, arbitrary })));

/** Percentages with one decimal. */
export const percents = (min: number, max: number) =>
  fc.integer({ min: Math.round(min * 10), max: Math.round(max * 10) }).map((tenths) => tenths / 10);
