/** Earlier versions saved each revision of a strategy beside it, as "Gap Fade (2)". */
import type { PythonStrategyMeta } from '../../shared/python-strategies';
import { isSameSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';

type Named = Pick<PythonStrategyMeta, 'name' | 'symbol'>;

const nameOf = ({ name }: Named) => readText(name).trim();

const isNamed = (strategy: Named, name: string, { symbol }: Named) =>
  nameOf(strategy).toLowerCase() === name.toLowerCase() &&
  isSameSymbol(strategy.symbol ?? '', symbol ?? '');

/**
 * Returns the name without a revision's number. A number may also belong to the name: "RSI (14)" is
 * a revision only if there is an "RSI".
 */
function findOriginalName(strategy: Named, existing: readonly Named[]): string {
  const name = nameOf(strategy);
  const original = name.replace(/\s*\(\d+\)$/, '');
  return existing.some((other) => isNamed(other, original, strategy)) ? original : name;
}

/** Whether both are revisions of one strategy, among all that exist. */
export function areRevisions(first: Named, second: Named, existing: readonly Named[]): boolean {
  const original = findOriginalName(first, existing);
  return isNamed({ ...second, name: findOriginalName(second, existing) }, original, first);
}
