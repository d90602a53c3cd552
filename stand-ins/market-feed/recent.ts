/** A cache with a maximum size, which evicts the oldest entry. */
export function createRecent<Value>(limit: number) {
  const entries = new Map<string, Value>();
  return function recall(key: string, make: () => Value): Value {
    let value = entries.get(key);
    if (value === undefined) {
      const [oldest] = entries.keys();
      if (entries.size >= limit && oldest !== undefined) entries.delete(oldest);
      entries.set(key, (value = make()));
    }
    return value;
  };
}
