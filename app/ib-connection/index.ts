export { createIbConnection, type IbConnection } from './connection';
export { registerIbConnectionRoutes } from './routes';
export { followMarketData, type IbConnectionState } from './state';
