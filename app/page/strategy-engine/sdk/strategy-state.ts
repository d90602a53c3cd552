import { copyPlainData, isJsonSafe } from '../plain-data';

/** The strategy's memory between runs: `get`, `set` and `all`, and each entry as a field. */
export interface StrategyStateObject {
  get: (key?: string) => unknown;
  set: (key: string, value: unknown) => void;
  all: () => Record<string, unknown>;
  [key: string]: unknown;
}

export interface StrategyState {
  object: StrategyStateObject;
  values: Record<string, unknown>;
  /** Returns everything to store. An entry that was deleted or set to undefined is missing. */
  collect: () => Record<string, unknown>;
}

/** Works on a copy, so that a failed run leaves the stored state unchanged. */
export function createStrategyState(stored: Record<string, unknown>): StrategyState {
  const values = copyPlainData(stored);
  /** Entries that were assigned as fields. Those are kept only if they are valid JSON. */
  const assigned = new Set<string | symbol>();

  function collect(): Record<string, unknown> {
    const kept = Object.entries(values).filter(
      ([key, value]) => value !== undefined && (!assigned.has(key) || isJsonSafe(value)),
    );
    return Object.fromEntries(kept);
  }

  const functions: Record<string | symbol, unknown> = {
    get(key?: string) {
      if (key === undefined) return collect();
      return Object.hasOwn(values, key) ? (values[key] ?? null) : null;
    },
    set(key: string, value: unknown) {
      assigned.delete(key);
      values[key] = value;
    },
    all: collect,
  };

  const object = new Proxy(values, {
    get: (_, key) =>
      Object.hasOwn(functions, key) ? functions[key] : (Reflect.get(values, key) as unknown),
    set(_, key, value) {
      if (Object.hasOwn(functions, key)) return true;
      assigned.add(key);
      return Reflect.set(values, key, value);
    },
  });
  return { object: object as StrategyStateObject, values, collect };
}
