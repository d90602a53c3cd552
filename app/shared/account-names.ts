import type { AccountName } from './broker-records';

/** An account as in a broker's reply, perhaps with missing fields. */
type NamedAccount = { [Field in keyof AccountName]?: AccountName[Field] | null };

/** Whether both can be the same account. A key that is unknown on one side tells nothing apart. */
export function isSameAccount(
  first: NamedAccount | null | undefined,
  second: NamedAccount | null | undefined,
): boolean {
  if (!first?.broker || !second) return false;
  const [key, otherKey] = [first.accountKey ?? null, second.accountKey ?? null];
  return (
    first.broker === second.broker &&
    first.tradingMode === second.tradingMode &&
    (key === null || otherKey === null || key === otherKey)
  );
}
