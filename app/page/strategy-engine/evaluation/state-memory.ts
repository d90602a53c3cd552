/**
 * Keeps what strategies remember in `sdk.state`. In the browser's storage it outlasts a reload, and
 * is there for the next window.
 */
import { readRecord } from '../../../shared/value-readers';
import { isJsonSafe } from '../plain-data';

type State = Record<string, unknown>;

/** A part of the browser's storage, by state key. Nothing here throws. */
export interface StateStorage {
  list: () => string[];
  read: (stateKey: string) => string | null;
  write: (stateKey: string, text: string) => void;
  remove: (stateKey: string) => void;
}

interface SavedState {
  strategyId: string;
  /** The day of the last change in Eastern Time, YYYY-MM-DD. */
  day: string;
  state: State;
  /** The evaluation that made the last change, and the state before it. */
  evaluationKey: string;
  before: State;
}

/** One run of a strategy on a symbol. */
interface StateRun {
  strategyId: string;
  stateKey: string;
  evaluationKey: string;
  day: string;
  /** Whether other open windows run the strategy with the same state. */
  isShared: boolean;
}

function parseSaved(text: string | null): SavedState | null {
  try {
    const saved = readRecord(JSON.parse(text ?? 'null'));
    const { strategyId, day, evaluationKey } = saved;
    return typeof strategyId === 'string' && typeof day === 'string'
      ? {
          strategyId,
          day,
          state: readRecord(saved['state']),
          evaluationKey: String(evaluationKey),
          before: readRecord(saved['before']),
        }
      : null;
  } catch {
    return null;
  }
}

function isSame(first: unknown, second: unknown): boolean {
  if (Object.is(first, second)) return true;
  const isData = isJsonSafe(first) && isJsonSafe(second);
  return isData && JSON.stringify(first) === JSON.stringify(second);
}

export function createStateMemory(storage?: StateStorage) {
  /** With the stored text, to notice when another window replaces it. */
  const known = new Map<string, { saved: SavedState | null; text: string | null }>();

  function read(stateKey: string): SavedState | null {
    const text = storage?.read(stateKey) ?? null;
    const page = known.get(stateKey);
    // The page's own objects may hold more than JSON can.
    if (page?.text === text) return page.saved;
    const saved = parseSaved(text);
    known.set(stateKey, { saved, text });
    return saved;
  }

  function get(stateKey: string): SavedState | null {
    const page = known.get(stateKey);
    return page ? page.saved : read(stateKey);
  }

  return {
    get: (stateKey: string): State => get(stateKey)?.state ?? {},

    /**
     * Returns the state for a run. An evaluation that is repeated after a reload starts as it did
     * the first time: a strategy that counts bars would otherwise count this one twice.
     */
    startRun({ stateKey, evaluationKey, isShared }: StateRun): State {
      const saved = isShared ? read(stateKey) : get(stateKey);
      return (saved?.evaluationKey === evaluationKey ? saved.before : saved?.state) ?? {};
    },

    /** Stores what a run has changed. */
    endRun({ strategyId, stateKey, evaluationKey, day }: StateRun, before: State, after: State) {
      const changes = Object.entries(after).filter(([key, value]) => !isSame(value, before[key]));
      if (changes.length === 0) return;
      const state: State = { ...get(stateKey)?.state, ...Object.fromEntries(changes) };
      const saved = { strategyId, day, state, evaluationKey, before };
      storage?.write(stateKey, toText(saved));
      // Reads it again, since a full storage keeps the old text.
      known.set(stateKey, { saved, text: storage?.read(stateKey) ?? null });
    },

    /** Drops the states of earlier days, except those of the given strategies. */
    startNewDay(day: string, isKept: (strategyId: string) => boolean): void {
      for (const stateKey of new Set([...known.keys(), ...(storage?.list() ?? [])])) {
        const saved = get(stateKey);
        if (saved && (saved.day >= day || isKept(saved.strategyId))) continue;
        known.delete(stateKey);
        storage?.remove(stateKey);
      }
    },
  };
}

/** Leaves out what JSON can't hold, such as a circular reference. That lasts as long as the page. */
function toText(saved: SavedState): string {
  const keepSafe = (state: State) =>
    Object.fromEntries(Object.entries(state).filter(([, value]) => isJsonSafe(value)));
  return JSON.stringify({
    ...saved,
    state: keepSafe(saved.state),
    before: keepSafe(saved.before),
  });
}
