export { CopilotError, isWatchlistCopilotMissingCliError } from './copilot-error';
export { runWatchlistCopilotModel } from './run-turn';
export {
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_BEGIN,
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_END,
  DRAFT_BEGIN,
  DRAFT_END,
} from './stream-markers';
export { createWatchlistCopilotToolCallBlockFilter } from './tool-call-filter';
export type * from './types';
