import type { CopilotToolCall } from '../../shared/copilot-messages';
import { readList, readRecord, readText } from '../../shared/value-readers';

const MAX_CALLS = 8;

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

/** Returns the calls of known tools. A missing id is derived from the position and the name. */
export function normalizeWatchlistCopilotToolCalls(value: unknown): KnownToolCall[] {
  const entries = readList(value);
  return entries
    .flatMap((entry, index) => {
      const call = readRecord(entry);
      const name = WATCHLIST_COPILOT_TOOL_NAMES.find(
        (tool) => tool === readText(call['name']).trim(),
      );
      if (!name) return [];
      const id = readText(call['id']).trim() || `tool_${index + 1}_${name}`;
      return [{ id, name, arguments: readRecord(call['arguments']) }];
    })
    .slice(0, MAX_CALLS);
}
