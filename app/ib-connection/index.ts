export { createIbConnection, type IbConnection } from './connection';
export { discoverIBConnection, normalizePortCandidates, resolveIbHost } from './port-detection';
export { registerIbConnectionRoutes } from './routes';
export { followMarketData, type IbConnectionState } from './state';
export type { IbServiceAnswers, IbServiceFailure, SendIbServiceCommand } from './commands';
export {
  isIbPortSet,
  readIbAddress,
  readIbClientIds,
  readIbOrderTimeoutSeconds,
  readIbTradingMode,
} from './config';
