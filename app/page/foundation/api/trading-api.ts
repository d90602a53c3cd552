import { getBrokerStatus, submitManualOrder } from './broker-api';
import {
  getHistoricalBarsForBacktest,
  getMarketDataProviders,
  getTradingMonitorOhlc,
} from './market-data-api';
import {
  getRealtimeNewsFeed,
  getRealtimeNewsSetup,
  openXLoginForNewsCatalyst,
  refreshRealtimeNewsFeed,
  saveRealtimeNewsSetup,
} from './news-api';
import {
  getTradingPerformanceMonthly,
  getTradingPerformanceSummary,
  refreshTradingPerformance,
} from './performance-api';
import {
  fetchAiNewsCatalyst,
  generateAiDirectionPrediction,
  generateAiSymbolOverview,
  generateAiTradeAssistant,
  getResearchSnapshot,
} from './research-api';
import { getIBStatus } from './server-api';

/** The API calls of the trading screens. */
export const tradingApi = {
  fetchAiNewsCatalyst,
  generateAiDirectionPrediction,
  generateAiSymbolOverview,
  generateAiTradeAssistant,
  getBrokerStatus,
  getHistoricalBarsForBacktest,
  getIBStatus,
  getMarketDataProviders,
  getRealtimeNewsFeed,
  getRealtimeNewsSetup,
  getResearchSnapshot,
  getTradingMonitorOhlc,
  getTradingPerformanceMonthly,
  getTradingPerformanceSummary,
  openXLoginForNewsCatalyst,
  refreshRealtimeNewsFeed,
  refreshTradingPerformance,
  saveRealtimeNewsSetup,
  submitManualOrder,
};
