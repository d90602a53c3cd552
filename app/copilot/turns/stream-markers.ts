/** Texts by which an agent tells apart what the user sees and what the app reads. */

/** Around the draft that is shown while a structured answer is still being written. */
export const DRAFT_BEGIN = '<<<WATCHLIST_COPILOT_ASSISTANT_STREAM_BEGIN>>>';
export const DRAFT_END = '<<<WATCHLIST_COPILOT_ASSISTANT_STREAM_END>>>';

export interface ToolCallMarkers {
  begin: string;
  end: string;
}

/**
 * Around the calls of the app's tools, which follow the answer of a chat. The turn's random key tells
 * them from a block that the agent quotes, such as one on a web page.
 */
export function createToolCallMarkers(turnKey: string): ToolCallMarkers {
  const name = `WATCHLIST_COPILOT_TOOL_CALLS_JSON_${turnKey}`;
  return { begin: `<<<${name}>>>`, end: `<<<END_${name}>>>` };
}
