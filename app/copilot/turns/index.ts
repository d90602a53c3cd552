export { CopilotError, isWatchlistCopilotMissingCliError } from './copilot-error';
export {
  normalizeWatchlistPortfolioCashDraft,
  normalizeWatchlistPortfolioImportDraft,
  normalizeWatchlistPortfolioRemoveDraft,
} from './portfolio-drafts';
export { runWatchlistCopilotModel } from './run-turn';
export {
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_BEGIN,
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_END,
  DRAFT_BEGIN,
  DRAFT_END,
} from './stream-markers';
export { createWatchlistCopilotToolCallBlockFilter } from './tool-call-filter';
export {
  normalizeWatchlistCopilotToolCalls,
  WATCHLIST_COPILOT_TOOL_NAMES,
  type CopilotToolName,
  type KnownToolCall,
} from './tool-calls';
export type * from './types';
