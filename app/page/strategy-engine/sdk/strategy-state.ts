import { copyPlainData, isJsonSafe } from '../plain-data';

const functionNames = new Set(['get', 'set', 'all']);

/** What a strategy remembers from run to run. It may also write fields on it directly. */
export interface StrategyStateObject {
  get: (key?: string) => unknown;
  set: (key: string, value: unknown) => void;
  all: () => Record<string, unknown>;
  [key: string]: unknown;
}

export interface StrategyState {
  object: StrategyStateObject;
  /** Without the fields that the strategy wrote directly. */
  values: Record<string, unknown>;
  /** What is to be kept. */
  collect: () => Record<string, unknown>;
}

/** Works on a copy: when the run fails, the stored state is as it was. */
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
