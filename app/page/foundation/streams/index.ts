export {
  CopilotStreamError,
  streamWatchlistCopilotMessage,
  uploadPortfolioImportImage,
} from './copilot';
export { subscribeResearchBriefingStream } from './research-briefing';
export { ServerStoppedError } from './read-stream';
export { StockAnalysisStreamError, streamStockAnalysis } from './stock-analysis';
