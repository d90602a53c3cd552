/** Texts by which an agent tells apart what the user sees and what the app reads. */

/** Around the draft that is shown while a structured answer is still being written. */
export const DRAFT_BEGIN = '<<<WATCHLIST_COPILOT_ASSISTANT_STREAM_BEGIN>>>';
export const DRAFT_END = '<<<WATCHLIST_COPILOT_ASSISTANT_STREAM_END>>>';

/** Around the calls of the app's tools, which follow the answer of a chat. */
export const WATCHLIST_COPILOT_TOOL_CALLS_JSON_BEGIN = '<<<WATCHLIST_COPILOT_TOOL_CALLS_JSON>>>';
export const WATCHLIST_COPILOT_TOOL_CALLS_JSON_END = '<<<END_WATCHLIST_COPILOT_TOOL_CALLS_JSON>>>';
