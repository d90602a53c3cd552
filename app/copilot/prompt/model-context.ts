/** Prepares the workspace context for a model: no stale news, few tokens, a bounded size. */
import { clipText } from '../../shared/agent-texts';
import { errorMessage } from '../../shared/errors';
import { isRecord } from '../../shared/value-readers';
import type { CopilotContext } from '../types';

export const MAX_CONTEXT_CHARS = 140_000;

const WATCHLIST_COPILOT_BAR_COLUMNS = ['date', 'open', 'high', 'low', 'close', 'volume'];

function isWatchlistCopilotNewsContextKey(key: string): boolean {
  return /news|headline|catalyst/i.test(key.replace(/[^a-z0-9]/gi, ''));
}

function stripNews(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(stripNews);
  return isRecord(value) ? stripWatchlistCopilotNewsContext(value) : value;
}

/** Drops news at any depth. The page's copy may be stale; an agent that needs news searches. */
export function stripWatchlistCopilotNewsContext(context: CopilotContext): CopilotContext {
  return Object.fromEntries(
    Object.entries(context)
      .filter(([key]) => !isWatchlistCopilotNewsContextKey(key))
      .map(([key, value]) => [key, stripNews(value)]),
  );
}

/** Names the keys once instead of in every bar. Returns anything but a list of bars unchanged. */
function columnarizeWatchlistCopilotBars(bars: unknown): unknown {
  if (!Array.isArray(bars) || !bars.some(isRecord)) return bars;
  const keys = new Set(bars.filter(isRecord).flatMap(Object.keys));
  const standard = WATCHLIST_COPILOT_BAR_COLUMNS.filter((column) => keys.has(column));
  const columns = [...new Set([...standard, ...keys])];
  const rows = bars.map((bar: unknown) =>
    isRecord(bar) ? columns.map((column) => bar[column] ?? null) : bar,
  );
  return { format: 'columns_rows', columns, rows };
}

/** The result is for serializing: what is left out is set to undefined. */
export function compactWatchlistCopilotChartBars(context: CopilotContext): CopilotContext {
  const { chart } = context;
  if (!isRecord(chart)) return context;
  const visibleBars = columnarizeWatchlistCopilotBars(chart['visibleBars']);
  const recentBars = columnarizeWatchlistCopilotBars(chart['recentBars']);
  let { aiDirectionContext } = chart;
  if (recentBars !== chart['recentBars'] && isRecord(aiDirectionContext)) {
    // It repeats the recent bars.
    aiDirectionContext = { ...aiDirectionContext, recentBarsCsv: undefined };
  }
  return { ...context, chart: { ...chart, visibleBars, recentBars, aiDirectionContext } };
}

/** Compact JSON, clipped with a note. Never throws. */
export function safeWatchlistCopilotJson(value: unknown, maxChars: number): string {
  try {
    return clipText(JSON.stringify(value ?? {}), maxChars);
  } catch (error) {
    const reason = errorMessage(error, 'unknown reason');
    return clipText(JSON.stringify({ error: `Could not serialize context: ${reason}` }), maxChars);
  }
}
