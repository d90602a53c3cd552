/** Whether the value is an object without a class, as in JSON. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/**
 * Deep-copies arrays and plain objects; other values are returned as they are. An object that is
 * referenced several times is copied once, so circular references work.
 */
export function copyPlainData<Value>(value: Value, copies?: Map<unknown, unknown>): Value {
  if (typeof value !== 'object' || value === null) return value;
  // Created on demand, because most values are primitives.
  copies ??= new Map();
  const known = copies.get(value);
  if (known) return known as Value;
  if (Array.isArray(value)) {
    const list: unknown[] = [];
    copies.set(value, list);
    for (const item of value) list.push(copyPlainData<unknown>(item, copies));
    return list as Value;
  }
  if (!isPlainRecord(value)) return value;
  const record: Record<string, unknown> = {};
  copies.set(value, record);
  for (const key of Object.keys(value)) record[key] = copyPlainData(value[key], copies);
  return record as Value;
}

/** Whether the value can be stored as JSON, which leaves out undefined fields. Repeated references are not allowed. */
export function isJsonSafe(value: unknown, seen?: Set<unknown>): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value !== 'object' || seen?.has(value)) return false;
  const all = (seen ?? new Set()).add(value);
  if (Array.isArray(value)) return value.every((item) => isJsonSafe(item, all));
  return (
    isPlainRecord(value) &&
    Object.values(value).every((item) => item === undefined || isJsonSafe(item, all))
  );
}

/** Freezes a value recursively. */
export function freezeDeep<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(freezeDeep);
  }
  return value;
}

export function haveSameItems(first: readonly unknown[], second: readonly unknown[]): boolean {
  return first.length === second.length && first.every((item, index) => item === second[index]);
}
