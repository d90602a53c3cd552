export { CopilotError, isWatchlistCopilotMissingCliError } from './copilot-error';
export {
  normalizeWatchlistPortfolioCashDraft,
  normalizeWatchlistPortfolioImportDraft,
  normalizeWatchlistPortfolioRemoveDraft,
} from './portfolio-drafts';
export { runWatchlistCopilotModel } from './run-turn';
export {
  createToolCallMarkers,
  DRAFT_BEGIN,
  DRAFT_END,
  type ToolCallMarkers,
} from './stream-markers';
export { createWatchlistCopilotToolCallBlockFilter } from './tool-call-filter';
export {
  MAX_CALLS,
  readWatchlistCopilotToolCall,
  WATCHLIST_COPILOT_TOOL_NAMES,
  type CopilotToolName,
  type KnownToolCall,
} from './tool-calls';
export type * from './types';
