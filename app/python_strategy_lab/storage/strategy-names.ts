/** Revisions of a strategy are saved beside it, as "Gap Fade (2)". */
import type { PythonStrategyMeta } from '../../shared/python-strategies';
import { isSameSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';

type Named = Pick<PythonStrategyMeta, 'name' | 'symbol'>;

const withoutNumber = (name: string): string => name.replace(/\s*\(\d+\)\s*$/, '').trim();

/** Whether both have the same symbol and the same name, regardless of a revision's number. */
export function isRevisionOf(first: Named, second: Named): boolean {
  const nameOf = ({ name }: Named) => withoutNumber(readText(name)).toLowerCase();
  return nameOf(first) === nameOf(second) && isSameSymbol(first.symbol ?? '', second.symbol ?? '');
}

/** Returns the name itself if it is free, else the name with the next number. */
export function nameRevision(strategy: Named, existing: readonly Named[]): string {
  const names = existing
    .filter((other) => isRevisionOf(other, strategy))
    .map(({ name }) => name.toLowerCase());
  const isFree = (name: string) => !names.includes(name.toLowerCase());
  if (isFree(strategy.name)) return strategy.name;
  for (let number = 2; ; number += 1) {
    const name = `${withoutNumber(strategy.name)} (${number})`;
    if (isFree(name)) return name;
  }
}
