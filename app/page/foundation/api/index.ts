export { aiProviderConfigApi } from './ai-provider-config-api';
export { apiHttp, authenticatedFetch } from './api-http';
export { createApiSocket, type ApiSocket } from './api-socket';
export { cancelOrder, postPositionExit, fetchDailyTrades, fetchPositions } from './broker-api';
export {
  nameAccount,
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
export {
  orderErrorText,
  requestErrorDetails,
  requestErrorMessage,
  requestErrorText,
} from './error-texts';
export { ApiRequestError } from './http-client';
export { readPastBars, type DayChartRequest } from './market-data-api';
export { openXLoginForNewsCatalyst } from './news-api';
export * from './python-strategy-api';
export { fetchLatestDailyBriefing, fetchResearchFundamentals } from './research-api';
export { fetchScannerDetail, fetchScannerScan } from './scanner-api';
export { getSettings, putSettings, settingsSaves } from './server-api';
export { tradingApi } from './trading-api';
export { serverLink } from './server-link';
