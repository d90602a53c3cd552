export { aiProviderConfigApi } from './ai-provider-config-api';
export { apiHttp, apiHttpNoAuth, authenticatedFetch } from './api-http';
export { apiOrigin } from './api-origin';
export { createApiSocket, type ApiSocket } from './api-socket';
export { cancelOrder, fetchDailyTrades, fetchPositions } from './broker-api';
export {
  normalizeDailyTradesResponse,
  normalizePositionsResponse,
  type AccountView,
  type DailyTradesView,
} from './broker-replies';
export { cachedRequest, type RequestTable } from './cached-request';
export {
  fetchClientStrategies,
  fetchStrategyExecutions,
  postStrategyExecution,
} from './client-strategy-api';
export { requestErrorMessage } from './error-texts';
export { ApiRequestError, type RequestOptions } from './http-client';
export type { DayChartRequest, PastBarsRequest } from './market-data-api';
export { openXLoginForNewsCatalyst } from './news-api';
export * from './python-strategy-api';
export { fetchLatestDailyBriefing, fetchResearchFundamentals } from './research-api';
export { fetchScannerDetail, fetchScannerScan } from './scanner-api';
export { getSettings, putSettings } from './server-api';
export { setApiTokenProvider } from './token';
export { tradingApi } from './trading-api';
export { serverLink } from './server-link';
