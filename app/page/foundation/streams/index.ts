export {
  CopilotStreamError,
  streamWatchlistCopilotMessage,
  uploadPortfolioImportImage,
} from './copilot';
export { subscribeResearchBriefingStream } from './research-briefing';
export { StockAnalysisStreamError, streamStockAnalysis } from './stock-analysis';
export { explainStreamFailure } from './stream-failure';
