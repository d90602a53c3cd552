/** Markers in an agent's answer that separate text for the user from data for the app. */

/** Enclose the draft that is shown while a structured answer is still being written. */
export const DRAFT_BEGIN = '<<<WATCHLIST_COPILOT_ASSISTANT_STREAM_BEGIN>>>';
export const DRAFT_END = '<<<WATCHLIST_COPILOT_ASSISTANT_STREAM_END>>>';

export interface ToolCallMarkers {
  begin: string;
  end: string;
}

/**
 * Enclose the tool calls after a chat answer. The turn's random key distinguishes them from blocks
 * that the agent quotes, e.g. from a web page.
 */
export function createToolCallMarkers(turnKey: string): ToolCallMarkers {
  const name = `WATCHLIST_COPILOT_TOOL_CALLS_JSON_${turnKey}`;
  return { begin: `<<<${name}>>>`, end: `<<<END_${name}>>>` };
}
