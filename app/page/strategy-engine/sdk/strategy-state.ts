import { copyPlainData, isJsonSafe } from '../plain-data';

const functionNames = new Set(['get', 'set', 'all']);

/** The strategy's memory between runs. Strategies may also assign fields directly. */
export interface StrategyStateObject {
  get: (key?: string) => unknown;
  set: (key: string, value: unknown) => void;
  all: () => Record<string, unknown>;
  [key: string]: unknown;
}

export interface StrategyState {
  object: StrategyStateObject;
  /** Without directly assigned fields. */
  values: Record<string, unknown>;
  /** Returns everything to store. */
  collect: () => Record<string, unknown>;
}

/** Works on a copy, so that a failed run leaves the stored state unchanged. */
export function createStrategyState(stored: Record<string, unknown>): StrategyState {
  const values = copyPlainData(stored);

  function collect(): Record<string, unknown> {
    const written = Object.entries(object).filter(
      ([key, value]) => !functionNames.has(key) && isJsonSafe(value),
    );
    return { ...values, ...Object.fromEntries(written) };
  }

  const object: StrategyStateObject = {
    ...values,
    get(key) {
      if (key === undefined) return collect();
      if (Object.hasOwn(values, key)) return values[key];
      return Object.hasOwn(object, key) && !functionNames.has(key) ? object[key] : null;
    },
    set(key, value) {
      values[key] = value;
      if (!functionNames.has(key)) object[key] = value;
    },
    all: collect,
  };
  return { object, values, collect };
}
