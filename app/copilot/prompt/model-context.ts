/**
 * Prepares the workspace context for a model: removes stale news, saves tokens and limits the size.
 */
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

/**
 * Removes news at any depth, since the page's copy may be stale. Agents can search the web instead.
 */
export function stripWatchlistCopilotNewsContext(context: CopilotContext): CopilotContext {
  return Object.fromEntries(
    Object.entries(context)
      .filter(([key]) => !isWatchlistCopilotNewsContextKey(key))
      .map(([key, value]) => [key, stripNews(value)]),
  );
}

/** Converts bars to columns and rows to avoid repeated keys. Returns other values unchanged. */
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

/** For JSON output only: omitted members are set to undefined. */
export function compactWatchlistCopilotChartBars(context: CopilotContext): CopilotContext {
  const { chart } = context;
  if (!isRecord(chart)) return context;
  const visibleBars = columnarizeWatchlistCopilotBars(chart['visibleBars']);
  const recentBars = columnarizeWatchlistCopilotBars(chart['recentBars']);
  let { aiDirectionContext } = chart;
  if (recentBars !== chart['recentBars'] && isRecord(aiDirectionContext)) {
    // This CSV duplicates the recent bars.
    aiDirectionContext = { ...aiDirectionContext, recentBarsCsv: undefined };
  }
  return { ...context, chart: { ...chart, visibleBars, recentBars, aiDirectionContext } };
}

/** Returns compact JSON, truncated with a note. Never throws. */
export function safeWatchlistCopilotJson(value: unknown, maxChars: number): string {
  try {
    return clipText(JSON.stringify(value ?? {}), maxChars);
  } catch (error) {
    const reason = errorMessage(error, 'unknown reason');
    return clipText(JSON.stringify({ error: `Could not serialize context: ${reason}` }), maxChars);
  }
}
