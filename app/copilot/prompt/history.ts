/*
 * Turns an untyped chat history into a short list of typed entries for a prompt. Entries that
 * don't fit are dropped instead of raising an error, and strategy ids are looked up at call time.
 */
import { listPythonStrategies } from '../../python_strategy_lab';
import { clipText } from '../../shared/agent-texts';
import { isRecord } from '../../shared/value-readers';

const MAX_ENTRIES = 10;
const MAX_ENTRY_CHARS = 4000;

export interface HistoryEntry {
  role: 'user' | 'assistant';
  content: string;
  createdAt: string | null;
  /** The strategies on the message's cards, as they are now. */
  strategies?: Record<string, unknown>[];
}

function describeStrategies(ids: unknown[]): HistoryEntry['strategies'] {
  const saved = listPythonStrategies();
  return ids.map((id) => {
    const strategy = saved.find((candidate) => candidate.id === id);
    // A deleted strategy keeps its entry, so the agent can tell that an id from an earlier card is
    // no longer usable.
    if (!strategy) return { id, deleted: true };
    const { name, symbol, deployment } = strategy;
    return { id, name, symbol, isRunning: Boolean(deployment?.active) };
  });
}

/** Returns the non-empty user and assistant messages among the last ten entries. */
export function sanitizeWatchlistCopilotHistory(history: unknown): HistoryEntry[] {
  if (!Array.isArray(history)) return [];
  // The cut comes before the filters: if three of the last ten entries are unusable, seven remain
  // and no older ones move up.
  return history
    .slice(-MAX_ENTRIES)
    .filter(isRecord)
    .flatMap(({ role, content, messageMarkdown, createdAt, strategyIds }) => {
      // Content that isn't a string, such as null, falls back to messageMarkdown.
      const text = [content, messageMarkdown].find((value) => typeof value === 'string')?.trim();
      if (!text || (role !== 'user' && role !== 'assistant')) return [];
      return {
        role,
        content: clipText(text, MAX_ENTRY_CHARS),
        createdAt: typeof createdAt === 'string' ? createdAt : null,
        ...(Array.isArray(strategyIds) && { strategies: describeStrategies(strategyIds) }),
      };
    });
}
