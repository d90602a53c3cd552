import type { CopilotToolCall } from '../../shared/copilot-messages';
import { parseJson } from '../../shared/json';
import { readList, readRecord, readText } from '../../shared/value-readers';

export const MAX_CALLS = 8;

/** The app's tools that the copilot can call. */
export const WATCHLIST_COPILOT_TOOL_NAMES = [
  'create_informational_alert_draft',
  'draft_simulation_portfolio_import',
  'remove_simulation_portfolio_positions',
  'set_simulation_cash',
  'render_chart',
  'create_strategy_draft',
  'deploy_strategy',
  'undeploy_strategy',
] as const;

export type CopilotToolName = (typeof WATCHLIST_COPILOT_TOOL_NAMES)[number];

export type KnownToolCall = CopilotToolCall & { name: CopilotToolName };

/**
 * Returns null for an unknown tool. A missing id is derived from the position and the name.
 */
export function readWatchlistCopilotToolCall(entry: unknown, index: number): KnownToolCall | null {
  const call = readRecord(entry);
  const name = WATCHLIST_COPILOT_TOOL_NAMES.find((tool) => tool === readText(call['name']).trim());
  if (!name) return null;
  const id = readText(call['id']).trim() || `tool_${index + 1}_${name}`;
  // Some agents send them as JSON text.
  const { arguments: args } = call;
  return { id, name, arguments: readRecord(typeof args === 'string' ? parseJson(args) : args) };
}

export function normalizeWatchlistCopilotToolCalls(value: unknown): KnownToolCall[] {
  return readList(value)
    .flatMap((entry, index) => readWatchlistCopilotToolCall(entry, index) ?? [])
    .slice(0, MAX_CALLS);
}
